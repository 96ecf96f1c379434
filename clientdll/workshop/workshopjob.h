#pragma once

// What the jobs of this folder share.

#include "common/jobs/joblocal.h"

// How long a request for a published file waits for the logon. The wait for its reply follows from it.
constexpr uint32 k_cSecWorkshopRequestTimeout = 30;
