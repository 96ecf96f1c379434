#include "tests/support/commalocale.h"

#include "tests/support/process.h"

#include <locale.h>
#include <stdexcept>
#include <stdlib.h>

// No machine can be expected to have such a locale, so one is compiled.
CCommaLocale::CCommaLocale()
{
	OutputOf( "localedef -i de_DE -f ISO-8859-1 " + m_folder.Path( "comma" ) );
	setenv( "LOCPATH", m_folder.Path().c_str(), 1 );
	if ( !setlocale( LC_ALL, "comma" ) || *localeconv()->decimal_point != ',' )
		throw std::runtime_error( "no locale with a decimal comma" );
}

CCommaLocale::~CCommaLocale()
{
	setlocale( LC_ALL, "C" );
	unsetenv( "LOCPATH" );
}
