#pragma once

#include <locale.h>

// This library lives in programs that set a locale of their own, with decimal commas and other names for days
// and months. What is stored or sent is written and read in this one, by the C library's "_l" functions.
// It is the built-in object: nothing is allocated, and nothing can fail.
inline locale_t CLocale()
{
	return newlocale( LC_ALL_MASK, "C", NULL );
}
