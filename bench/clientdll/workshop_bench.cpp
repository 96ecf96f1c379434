#include "bench/compare.h"
#include "interfaces/iclientremotestorage.h"
#include "public/callbacks/workshop.h"
#include "tests/fixture/world.h"
#include "tests/support/files.h"
#include "tests/support/trialsize.h"

#include <arpa/inet.h>
#include <filesystem>
#include <fstream>
#include <memory>

namespace
{
constexpr uint32 k_cubRange = 1024 * 1024;

// Binds to port 0, so that the kernel picks a free port, and reads back which one it was. The
// socket never listens or connects, so nginx can bind the port as soon as it is closed here.
uint16 FindFreePort()
{
	sockaddr_in address = { .sin_family = AF_INET, .sin_port = 0, .sin_addr = { htonl( INADDR_LOOPBACK ) }, .sin_zero = {} };
	socklen_t cubAddress = sizeof( address );
	const int fd = socket( AF_INET, SOCK_STREAM, 0 );
	if ( bind( fd, reinterpret_cast< sockaddr * >( &address ), cubAddress ) ||
		getsockname( fd, reinterpret_cast< sockaddr * >( &address ), &cubAddress ) )
		throw std::runtime_error( "no free port" );
	close( fd );
	return ntohs( address.sin_port );
}

// nginx with one file of 500 MB, or of TAVOK_UGC_MEGABYTES.
class CFileServer
{
public:
	// Runs after the members below have their values, so the folder, port and URL are known when
	// the configuration is written. It returns only when nginx answers.
	CFileServer()
	{
		const std::string strMegabyte = RandomBytes( 1'000'000 );
		std::ofstream file( m_strFile );
		// The file size is a multiple of 1,000,000, so the last write ends exactly at m_cubFile.
		// Both benchmarks compare with that number.
		for ( uint32 cubWritten = 0; cubWritten < m_cubFile; cubWritten += strMegabyte.size() )
			file << strMegabyte;
		file.close();

		// Without a daemon or a master process, the process started below is the server itself.
		// The relative paths are resolved against the folder given with -p.
		WriteWholeFile( m_folder.Path( "nginx.conf" ),
			"daemon off; master_process off; pid nginx.pid; events {} http { access_log off; sendfile on; client_body_temp_path "
			"t; "
			"proxy_temp_path t; fastcgi_temp_path t; uwsgi_temp_path t; scgi_temp_path t; server { listen " +
				m_strAddress + "; root .; } }" );
		OutputOf( "cd '" + SourcePath( "" ) + "' && bash -c 'source tools/machine.sh && unpack_nginx'" );
		m_pProcess = std::make_unique< CChildProcess >( std::vector< std::string >{
			SourcePath( "build/nginx/usr/sbin/nginx" ), "-p", m_folder.Path(), "-c", "nginx.conf", "-e", "stderr" } );
		// Asks for the headers only, so waiting does not transfer the file.
		WaitUntil( [&] { return RunCommand( "curl -sI --noproxy '*' " + m_strURL ).m_nExitCode == 0; }, "nginx" );
	}

	static CFileServer &Get()
	{
		static CFileServer s_server;
		return s_server;
	}

	// The order matters: the file's path needs the folder, and the URL needs the address.
	// m_pProcess comes last and is therefore destroyed first, while the folder still exists.
	const CTempDir m_folder;
	const uint32 m_cubFile = FromEnvironment( "TAVOK_UGC_MEGABYTES", 500 ) * 1'000'000u;
	const std::string m_strFile = m_folder.Path( "large.bin" );
	const std::string m_strAddress = "127.0.0.1:" + std::to_string( FindFreePort() );
	const std::string m_strURL = "http://" + m_strAddress + "/large.bin";

private:
	std::unique_ptr< CChildProcess > m_pProcess;
};

// Finds a line such as "VmRSS:   51200 kB" and takes the number after the name. stod skips the
// blanks and stops at the unit, so this line gives 51200 / 1024 = 50. strName must include the
// colon.
double ReadMemoryInMiB( const std::string &strName )
{
	const std::string strStatus = ReadWholeFile( "/proc/self/status" );
	return std::stod( strStatus.substr( strStatus.find( strName ) + strName.size() ) ) / 1024;
}

void DownloadInRanges( benchmark::State &state )
{
	CWorld &world = CWorld::Shared();
	const CFileServer &server = CFileServer::Get();
	const uint32 unAccountID = std::stoull( world.Service( "account subscriber" ) );
	const UGCHandle_t hUGC = std::stoull(
		world.Service( "ugc-put subscriber 10 large.bin file=\"" + server.m_strFile + "\" url=\"" + server.m_strURL + "\"" ) );
	CClient client = CClient::Local();
	client.LogOn( "subscriber" );
	world.Settle();
	IClientRemoteStorage &storage = client.Get( &IClientEngine::GetIClientRemoteStorage );

	std::ofstream( "/proc/self/clear_refs" ) << "5";  // the peak begins anew
	// Resident memory now, against which the peak is measured after the loop.
	const double flMiBBefore = ReadMemoryInMiB( "VmRSS:" );
	for ( auto _ : state )
	{
		if ( client.WaitForResult< DownloadUGCResult_t >( storage.UGCDownload( hUGC, true, 0 ) ).m_cubFile !=
			int32( server.m_cubFile ) )
			throw std::runtime_error( "the download failed" );

		state.PauseTiming();
		char chLast;
		storage.UGCRead( hUGC, &chLast, 1, server.m_cubFile - 1 );  // closes the file
		// Without this the next iteration could find the file on disk and have nothing to
		// download.
		std::filesystem::remove_all( BasePath( "userdata/" + std::to_string( unAccountID ) + "/ugc" ) );
		state.ResumeTiming();
	}
	printf( "UGC download: peak memory grew by %.1f MiB; two ranges are 2 MiB\n", ReadMemoryInMiB( "VmHWM:" ) - flMiBBefore );
}

// One curl process, which keeps its connection.
void FetchRangesWithCurl( benchmark::State &state )
{
	CWorld::Shared();
	const CFileServer &server = CFileServer::Get();
	std::string strConfig;
	// 500,000,000 bytes make 477 ranges: 476 full ones and a last one of 877,824 bytes.
	for ( uint32 unFirst = 0; unFirst < server.m_cubFile; unFirst += k_cubRange )
	{
		// Both ends of an HTTP range are included, hence the 1 taken off. The first range is
		// 0-1048575.
		const uint32 unLast = std::min( unFirst + k_cubRange, server.m_cubFile ) - 1;
		// "next" begins a new set of options in a curl configuration, so each range names its URL
		// and proxy setting again.
		strConfig += ( unFirst ? "next\n" : "" ) + ( "url = " + server.m_strURL ) +
			"\nnoproxy = *\nrange = " + std::to_string( unFirst ) + "-" + std::to_string( unLast ) + "\n";
	}
	const std::string strConfigPath = HomePath( "ranges.curl" ), strCopy = HomePath( "large.bin" );
	WriteWholeFile( strConfigPath, strConfig );

	for ( auto _ : state )
	{
		// curl writes the ranges one after another to its output, so the copy must end up as large
		// as the file served.
		OutputOf( "curl -s -K '" + strConfigPath + "' > '" + strCopy + "'" );
		state.PauseTiming();
		if ( std::filesystem::file_size( strCopy ) != server.m_cubFile )
			throw std::runtime_error( "curl failed" );
		std::filesystem::remove( strCopy );
		state.ResumeTiming();
	}
}
}  // namespace

BENCH_AGAINST(
	"UGC, 500 MB in ranges from nginx", DownloadInRanges, "curl, the same ranges", FetchRangesWithCurl, 1.3, k_EBenchClockWall );
