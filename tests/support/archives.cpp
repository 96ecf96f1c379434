#include "tests/support/archives.h"

#include "tests/support/process.h"

#include <random>

std::string CompressibleBytes( size_t cub, unsigned nSeed )
{
	std::minstd_rand random( nSeed );
	std::string strText;
	while ( strText.size() < cub )
		strText += "word" + std::to_string( random() % 2000 * 7919 ) + ( random() % 8 ? ' ' : '\n' );
	return strText.substr( 0, cub );
}

static std::string RunPython( const std::string &strScript, std::string_view input )
{
	const std::string strHead = "import gzip, io, sys, zipfile, zlib\n"
								"data = sys.stdin.buffer.read()\n";
	return OutputOf( std::string( k_pchPython ) + " -c \"$( cat <<'END'\n" + strHead + strScript + "\nEND\n)\"", input );
}

std::string EvaluatePython( const std::string &strExpression, std::string_view input )
{
	return RunPython( "sys.stdout.buffer.write( " + strExpression + " )", input );
}

std::string ZipFromPython( const std::string &strStatements, std::string_view input )
{
	const std::string strOpen = "def entry( name, mode ):\n"
								"    info = zipfile.ZipInfo( name )\n"
								"    info.external_attr = mode << 16\n"
								"    return info\n"
								"out = io.BytesIO()\n"
								"z = zipfile.ZipFile( out, 'w', zipfile.ZIP_DEFLATED )\n";
	return RunPython( strOpen + strStatements + "\nz.close()\nsys.stdout.buffer.write( out.getvalue() )", input );
}

std::string Patched( std::string strBytes, int iOffset, unsigned unValue, size_t cub )
{
	size_t iAt = iOffset < 0 ? strBytes.size() + iOffset : iOffset;
	return strBytes.replace( iAt, cub, reinterpret_cast< const char * >( &unValue ), cub );
}

std::string WithZipField( const std::string &strZip, EZipField eField, unsigned unValue )
{
	// The directory entry has the same fields two bytes later.
	int iInDirectory = strZip.rfind( "PK\x01\x02" ) + eField + 2;
	size_t cub = eField == k_EZipFieldMethod ? 2 : 4;
	return Patched( Patched( strZip, eField, unValue, cub ), iInDirectory, unValue, cub );
}
