/*
 * Starts a Python program from tests/service as a child process with a temporary folder of its
 * own, and talks to it in lines of text. The first line it prints announces its ports; after that,
 * Ask writes one command and reads one line back. Binary data crosses as hex digits, which Data
 * writes and BytesOf reads.
 */
#include "tests/support/standin.h"

#include <sstream>
#include <stdexcept>

static constexpr const char *k_pchNoBytes = "-";

static std::vector< std::string > CommandLine(
	const std::string &strProgram, const std::string &strFolder, const std::vector< std::string > &vecSettings )
{
	std::vector< std::string > vecArguments = { k_pchPython, SourcePath( "tests/service/" + strProgram + ".py" ),
		"folder=" + strFolder };
	vecArguments.insert( vecArguments.end(), vecSettings.begin(), vecSettings.end() );
	return vecArguments;
}

// The folder is declared ahead of the process, so its path exists when the command line is built,
// and it outlasts the process on destruction.
CStandIn::CStandIn( const std::string &strProgram, const std::vector< std::string > &vecSettings )
	: m_process( CommandLine( strProgram, m_folder.Path(), vecSettings ) )
{
	std::istringstream greeting( m_process.ReadLine() );
	std::string strWord;
	greeting >> strWord;
	// Reading stops at the first word that is not a 16-bit number, so "port 4001 4002" gives two
	// ports.
	for ( uint16_t usPort; greeting >> usPort; )
		m_vecPorts.push_back( usPort );

	if ( strWord != "port" || m_vecPorts.empty() )
		throw std::runtime_error( strProgram + " did not start: " + greeting.str() );
}

std::string CStandIn::GetAddress() const
{
	return "127.0.0.1:" + std::to_string( GetPort() );
}

std::string CStandIn::Ask( const std::string &strCommand )
{
	m_process.WriteLine( strCommand );
	std::string strAnswer = m_process.ReadLine();
	if ( strAnswer.starts_with( "error " ) )
		throw std::runtime_error( strCommand.substr( 0, 80 ) + ": " + strAnswer );
	return strAnswer;
}

std::string CStandIn::AskBytes( const std::string &strCommand )
{
	return BytesOf( Ask( strCommand ) );
}

std::string CStandIn::BytesOf( const std::string &strHex )
{
	std::string strBytes;
	// Digits are taken in pairs. The lone "-" that Data writes for no bytes has no pair and so
	// gives an empty string.
	for ( size_t iDigit = 0; iDigit + 1 < strHex.size(); iDigit += 2 )
		strBytes += char( std::stoi( strHex.substr( iDigit, 2 ), nullptr, 16 ) );
	return strBytes;
}

std::string CStandIn::Data( std::string_view bytes )
{
	if ( bytes.empty() )
		return k_pchNoBytes;

	constexpr std::string_view digits = "0123456789abcdef";
	std::string strHex;
	// The bytes must be unsigned: as a negative char, 0xAF would shift to a negative index instead
	// of giving "af".
	for ( unsigned char ub : bytes )
	{
		strHex += digits[ub >> 4];
		strHex += digits[ub & 0xF];
	}
	return strHex;
}
