/*
 * Times two web paths of the client: an HTTP body streamed to a game in another process, and the
 * pixels of a cached avatar. For the stream, the benchmark and the game take turns by lines of
 * text, and the yardstick fetches the same URL inside the engine and then sends as many bytes
 * through a loopback socket. For the avatar, one JPEG file is served to the client and also
 * decoded by libjpeg directly. Servers, clients and pictures are set up before the timed loops,
 * which hold only the transfer, the read or the decoding.
 */
#include "bench/compare.h"
#include "public/client_capi.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/web/cdncache.h"
#include "common/net/http/http.h"
#include "common/net/http/httpclient.h"
#include "interfaces/iclienthttp.h"
#include "public/callbacks/http.h"
#include "tests/fixture/world.h"
#include "tests/support/pictures.h"

#include <arpa/inet.h>
#include <jpeglib.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace
{
constexpr uint32 k_cubStream = 100'000'000;

// The server starts on the first call and is kept for the life of the process, so both streaming
// benchmarks fetch from the same one.
std::string StreamURL()
{
	static CStandIn s_server( "http_server", { "big-size=" + std::to_string( k_cubStream ) } );
	return "http://" + s_server.GetAddress() + "/big";
}

// A game that polls its callbacks and fetches every chunk, once for each line from its parent.
void RunStreamingGame( std::string strURL )
{
	CClient game = CClient::Attach( 480 );
	IClientHTTP &http = game.Get( &IClientEngine::GetIClientHTTP );
	std::vector< char > vecChunk;
	// Says "ready" once, then answers each line from the parent with one whole download and a
	// "done". An empty line from HearParent ends the loop. StreamToAGame must keep to this order:
	// one Hear before its loop, then a Tell and a Hear in each iteration.
	for ( TellParent( "ready" ); !HearParent().empty(); TellParent( "done" ) )
	{
		const uint32 hRequest = http.CreateHTTPRequest( k_EHTTPMethodGET, strURL.c_str() );
		TavokAPICall_t hCall;
		http.SendHTTPRequestAndStreamResponse( hRequest, &hCall );
		// Counts the bytes fetched to know when the body is complete, and does not look for a
		// callback that says so.
		for ( uint32 cubFetched = 0; cubFetched < k_cubStream; )
		{
			CallbackMsg_t msg;
			if ( !Tavok_BGetCallback( game.GetPipe(), &msg ) )
			{
				usleep( 100 );
				continue;
			}
			if ( msg.m_iCallback == ClientHTTPDataReceived_t::k_iCallback )
			{
				const auto *pChunk = reinterpret_cast< const ClientHTTPDataReceived_t * >( msg.m_pubParam );
				// Only grows, so after the largest chunk has been seen no further memory is
				// allocated.
				vecChunk.resize( std::max< size_t >( vecChunk.size(), pChunk->m_cubData ) );
				if ( !http.GetHTTPStreamingResponseBodyData( hRequest, pChunk->m_unOffset, vecChunk.data(), pChunk->m_cubData ) )
					throw std::runtime_error( "an announced chunk is missing" );
				cubFetched += pChunk->m_cubData;
			}
			// Must come after the chunk is fetched, because pChunk points into the message that is
			// freed here.
			Tavok_FreeLastCallback( game.GetPipe() );
		}
		http.ReleaseHTTPRequest( hRequest );
	}
}

void StreamToAGame( benchmark::State &state )
{
	CWorld::Shared();
	CClient ui = CClient::Global();
	CHostProcess game( []( std::string strURL ) { RunStreamingGame( strURL ); }, StreamURL() );
	// Takes the "ready", which keeps the start of the game out of the first iteration.
	game.Hear();
	for ( auto _ : state )
	{
		game.Tell( "stream" );
		game.Hear();
		// Emptying the callbacks of the UI client is no part of the stream, so the clock stands
		// still meanwhile.
		state.PauseTiming();
		ui.TakeCallbackIDs();
		state.ResumeTiming();
	}
	game.Join();
}

// Sends at least cubTotal bytes from a second thread to this one. The stream's 100,000,000 bytes
// make 100 sends of 1,000,000.
void CopyOverLoopback( uint32 cubTotal )
{
	sockaddr_in address = { .sin_family = AF_INET, .sin_port = 0, .sin_addr = { htonl( INADDR_LOOPBACK ) }, .sin_zero = {} };
	sockaddr *pAddress = reinterpret_cast< sockaddr * >( &address );
	socklen_t cubAddress = sizeof( address );
	const int fdListener = socket( AF_INET, SOCK_STREAM, 0 ), fdSender = socket( AF_INET, SOCK_STREAM, 0 );
	// Port 0 lets the kernel choose. getsockname then writes the chosen port into the address that
	// connect uses. The kernel completes the connection from the listener's queue, so one thread
	// can call connect first and accept afterwards.
	if ( bind( fdListener, pAddress, cubAddress ) || listen( fdListener, 1 ) ||
		getsockname( fdListener, pAddress, &cubAddress ) || connect( fdSender, pAddress, cubAddress ) )
		throw std::runtime_error( "no loopback connection" );
	const int fdReceiver = accept( fdListener, NULL, NULL );

	std::vector< char > vecOut( 1'000'000 ), vecIn( vecOut.size() );
	// Declared after the buffers, so it is joined before they are freed.
	std::jthread sender( [&] {
		for ( uint32 cubSent = 0; cubSent < cubTotal; cubSent += vecOut.size() )
			send( fdSender, vecOut.data(), vecOut.size(), 0 );
		// Closing the sender makes recv return 0 once everything is read, which ends the loop
		// below.
		close( fdSender );
	} );
	while ( recv( fdReceiver, vecIn.data(), vecIn.size(), 0 ) > 0 )
		continue;
	close( fdReceiver );
	close( fdListener );
}

void StreamInsideTheEngineAndCopy( benchmark::State &state )
{
	struct CSink : IHTTPStreamingResponseHandler
	{
		void OnBodyComplete( CHTTPRequestHandle *, uint32 ) override { m_eventDone.Set(); }
		CThreadEvent m_eventDone;
	};

	CWorld::Shared();
	CClient ui = CClient::Global();
	const std::string strURL = StreamURL();
	for ( auto _ : state )
	{
		// A new sink for each iteration, so that its event has not been set yet.
		const auto pSink = AdoptRef( new CSink );
		OnEngine( [&] {
			const auto pRequest = AdoptRef( new CHTTPClientRequest( k_EHTTPMethodGET, strURL.c_str() ) );
			pRequest->SetStreamingResponseHandler( pSink );
			GTavokEngine().GetHTTPClient()->SendRequest( pRequest, false )->Release();
		} );
		// Waits outside OnEngine, after the request has been handed over. The copy starts only
		// when the body is complete, so the yardstick is the sum of the two times and not the
		// longer of them.
		pSink->m_eventDone.Wait();
		CopyOverLoopback( k_cubStream );
	}
}

constexpr int k_nAvatarSide = 184;

// Encoded once. ReadAvatar serves these bytes and DecodeAvatar unpacks them, so both start from
// the same picture.
const std::string &AvatarFile()
{
	static const std::string s_strFile =
		OutputOf( "cjpeg -quality 85", TestPicture( k_nAvatarSide, k_nAvatarSide, 3 ).ToNetpbm() );
	return s_strFile;
}

// With true, the pixels are read through the client's interface; with false, by calling the engine
// itself. The image is requested and has arrived before timing starts, so an iteration is a single
// GetImageRGBA.
template < bool k_bThroughPipe >
void ReadAvatar( benchmark::State &state )
{
	CWorld::Shared().Service( "http */avatar.jpg body=hex:" + CStandIn::Data( AvatarFile() ) );
	CClient client = CClient::Local();
	int iImage = 0;
	OnEngine( [&] {
		iImage = GTavokEngine().GetCDNCache().RequestImage( k_ECDNRequestTypeCommunity, "avatar.jpg", NULL, NULL, 0, 0 );
	} );

	IClientUtils &utils = client.Utils();
	std::vector< uint8 > vecPixels( k_nAvatarSide * k_nAvatarSide * 4 );
	// RequestImage gives a number before the picture is there, so the read is tried until it
	// succeeds.
	WaitUntil( [&] { return utils.GetImageRGBA( iImage, vecPixels.data(), vecPixels.size() ); }, "the avatar" );
	auto Read = [&]( IClientUtils &source ) {
		for ( auto _ : state )
			source.GetImageRGBA( iImage, vecPixels.data(), vecPixels.size() );
	};
	if ( k_bThroughPipe )
		Read( utils );
	else
		OnEngine( [&] { Read( GTavokEngine() ); } );
}

void DecodeAvatar( benchmark::State &state )
{
	const std::string &strFile = AvatarFile();
	std::vector< uint8 > vecPixels( k_nAvatarSide * k_nAvatarSide * 4 );
	for ( auto _ : state )
	{
		jpeg_error_mgr errors;
		jpeg_decompress_struct codec;
		codec.err = jpeg_std_error( &errors );
		jpeg_create_decompress( &codec );
		jpeg_mem_src( &codec, reinterpret_cast< const uint8 * >( strFile.data() ), strFile.size() );
		jpeg_read_header( &codec, TRUE );
		// Has to stand between these two calls: reading the header sets a default colour space,
		// and starting the decompression fixes the choice. This one writes four bytes a pixel, the
		// layout that vecPixels is sized for.
		codec.out_color_space = JCS_EXT_RGBA;
		jpeg_start_decompress( &codec );
		while ( codec.output_scanline < codec.output_height )
		{
			// output_scanline moves on with each row read. Row 1 starts at byte 736, and row 183,
			// the last, at 134,688, which leaves exactly one row up to the end at 135,424.
			uint8 *pubRow = &vecPixels[codec.output_scanline * k_nAvatarSide * 4];
			jpeg_read_scanlines( &codec, &pubRow, 1 );
		}
		jpeg_finish_decompress( &codec );
		jpeg_destroy_decompress( &codec );
	}
}
}  // namespace

// Wall time, because the processor clock covers this process alone and would miss the game's share
// of the work.
BENCH_AGAINST( "HTTP, 100 MB streamed to a game", StreamToAGame, "inside the engine, plus a copy over loopback",
	StreamInsideTheEngineAndCopy, 2.0, k_EBenchClockWall );
BENCH_AGAINST( "GetImageRGBA, 184 x 184", ReadAvatar< false >, "libjpeg alone", DecodeAvatar, 1.5, k_EBenchClockWall );
BENCH_AGAINST( "GetImageRGBA through a pipe", ReadAvatar< true >, "libjpeg alone", DecodeAvatar, k_flNoAim, k_EBenchClockWall );
