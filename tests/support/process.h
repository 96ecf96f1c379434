#pragma once

// Other programs: the judges that share no code with the library, the service's stand-ins, and hosts.
// What cannot be started throws, which fails the test.

#include <string>
#include <string_view>
#include <sys/types.h>
#include <vector>

// Debian's own, which has the packages that ./test installs.
inline constexpr const char *k_pchPython = "/usr/bin/python3";

struct CommandResult_t
{
	int m_nExitCode;  // 128 + the signal's number when one ended it
	std::string m_strOutput;
};

// Runs a line of the shell to its end. Its error output is the test's.
CommandResult_t RunCommand( const std::string &strCommand, std::string_view input = {} );

// The output of a command that has to succeed.
std::string OutputOf( const std::string &strCommand, std::string_view input = {} );

// Runs tests of this very program, chosen as by --gtest_filter, under the race detector. A race or a failure throws.
int CountPassedUnderHelgrind( const std::string &strFilter );

// A program that runs beside the test, with pipes as its input and output. It is killed with this object,
// and with the thread that started it.
class CChildProcess
{
public:
	explicit CChildProcess( const std::vector< std::string > &vecArguments );
	~CChildProcess();
	CChildProcess( const CChildProcess & ) = delete;
	CChildProcess &operator=( const CChildProcess & ) = delete;

	void WriteLine( const std::string &strLine );

	// The next line, without its end. Throws when none comes within a minute.
	std::string ReadLine();

	// Whether ReadLine would answer at once; for tests that must keep a loop running meanwhile.
	bool BHasLine();

	// Closes its input and answers its exit code once it has ended; Kill does not let it finish.
	int Wait();
	void Kill();

	pid_t GetProcessId() const { return m_pid; }

private:
	bool BReadUntilLine( int cMilliseconds );

	pid_t m_pid = 0;
	int m_fdInput = -1;
	int m_fdOutput = -1;
	std::string m_strUnread;
};
