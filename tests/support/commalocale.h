#pragma once

#include "tests/support/files.h"

// While it stands, the process has a locale in which the C library writes and reads "1,5", as in many a host.
class CCommaLocale
{
public:
	CCommaLocale();
	~CCommaLocale();

private:
	CTempDir m_folder;
};
