#pragma once

#include "tests/support/files.h"

#include <filesystem>

// A new empty folder that is the current one while it stands, so that a test's paths can be short.
class CWorkingDir : public CTempDir
{
public:
	CWorkingDir() { std::filesystem::current_path( Path() ); }
	~CWorkingDir() { std::filesystem::current_path( m_pathBefore ); }

private:
	std::filesystem::path m_pathBefore = std::filesystem::current_path();
};
