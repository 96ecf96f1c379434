#pragma once

#include <stdlib.h>

// A number that a long trial takes from the environment. Such a trial runs small by default, so that the suite stays quick;
// its comment names the variable and the value for the full size.
inline int FromEnvironment( const char *pchVariable, int nDefault )
{
	const char *pchValue = getenv( pchVariable );
	return pchValue ? atoi( pchValue ) : nDefault;
}
