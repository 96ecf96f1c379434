#pragma once

// What the jobs of this folder share.

#include "common/jobs/joblocal.h"

class CBaseUser;

// How long a request for a published file waits for the logon. The wait for its reply follows from it.
constexpr uint32 k_cSecWorkshopRequestTimeout = 30;

// For any job. Sends the request if the user is logged on, and waits for the reply within the job's own time limit. A reply
// with another id, or a damaged one, counts as none.
[[nodiscard]] bool BYieldingAskIfLoggedOn( CBaseUser &user, IProtoBufMsg &msgRequest, IProtoBufMsg &msgReply, EMsg eReply );
