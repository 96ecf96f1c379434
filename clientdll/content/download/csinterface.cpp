#include "clientdll/content/download/csinterface.h"
