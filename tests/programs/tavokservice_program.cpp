// The stand-in for the outside service as a process of its own. It prints its address, and runs until its input ends.

#include "tests/programs/standins/tavokservice.h"

#include <iostream>

int main()
{
	CServiceStandIn service( true );
	std::cout << getenv( k_pchServicePipeName ) << std::endl;
	std::cin.ignore( std::numeric_limits< std::streamsize >::max() );
}
