#pragma once

#include <locale.h>

// The "C" locale, for the C library's functions that end in "_l". The host program may have set a locale with decimal
// commas and other names for days and months, so files and messages are always written and read with this one. The C
// library returns a built-in object here, so this allocates nothing and cannot fail.
inline locale_t CLocale()
{
	return newlocale( LC_ALL_MASK, "C", NULL );
}
