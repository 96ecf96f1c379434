// IClientAudio: voice for games, and the music player.

#include "tests/support/matchers.h"

#include "clientdll/engine/tavokengine.h"
#include "clientdll/friends/userfriends.h"
#include "clientdll/user/user.h"
#include "core1/convar.h"
#include "core1/interface.h"
#include "interfaces/iclientaudio.h"
#include "interfaces/iclientfriends.h"
#include "public/callbacks/music.h"
#include "published/itavokclient.h"
#include "published/itavokuser.h"
#include "tests/fixture/world.h"
#include "tests/support/hexbytes.h"
#include "tests/support/pictures.h"
#include "tests/support/spewcapture.h"
#include "tests/support/voice.h"

#include <zlib.h>

using namespace testing;
using namespace std::literals;

namespace
{
IClientAudio &Audio( const CClient &client )
{
	return client.Get( &IClientEngine::GetIClientAudio );
}

// The speaker's ID takes 8 bytes and the checksum of ID and payload 4, lower half first. A packet
// is therefore at least 12 bytes long.
std::string Packet( CTavokID idSpeaker, const std::string &strPayload )
{
	const std::string strBody = std::string( reinterpret_cast< const char * >( &idSpeaker ), 8 ) + strPayload;
	const uint32 unCRC = crc32( 0, reinterpret_cast< const Bytef * >( strBody.data() ), strBody.size() );
	return strBody + U16( unCRC ) + U16( unCRC >> 16 );
}

// The microphone's samples pass through unchanged. Every frame counts as voice, and the spurt never ends.
class GameVoice : public Test, public CWorld
{
protected:
	// The microphone and the settings must be in place before the client exists, which is why both
	// clients are optionals filled in here and not plain members.
	GameVoice()
	{
		CTestMicrophone::Install( false );
		AddSetting( "voice_preprocess", "0" );
		AddSetting( "voice_quality", "3" );
		AddSetting( "voice_minavg", "0" );
		Service( "account alice" );
		m_ui.emplace( CClient::Local() ).LogOn( "alice" );
		m_game.emplace( m_ui->NewPipe( 480 ) );
	}

	void SetUp() override { Skip( 0 ); }
	// The clocks belong to the whole process, so the next test would inherit the slow pace.
	void TearDown() override { Plat_MoveClocks( 1, 0 ); }

	// Like Advance, but then the clocks only creep, so that the half second after a stop cannot pass by itself.
	static void Skip( double flSeconds )
	{
		// At a thousandth of the normal speed, half a second lasts 500 real seconds. The frame
		// that follows lets the engine see the new time.
		Plat_MoveClocks( 0.001, flSeconds );
		WaitForFrame();
	}

	// The samples are handed over on the main loop, and a frame has to pass before the recorder
	// can have them. Each call makes one frame of voice.
	static void Say( const Samples_t &samples )
	{
		OnEngine( [&] { CTestMicrophone::s_samples = samples; } );
		WaitForFrame();
	}

	// Starts recording, and takes the beginning of the spurt out of the way.
	void StartRecording()
	{
		Audio( *m_game ).StartVoiceRecording();
		Say( { 0 } );
		Take( 9000, 0 );
	}

	// A size of 0 means that the form is not wanted.
	uint32 Take( int cubPacket, int cubRaw, uint32 nSampleRate = 16000 )
	{
		// The buffers are first sized to the room offered and then cut to what was written. After
		// a failed call both strings are therefore empty.
		m_strPacket.resize( cubPacket );
		m_strRaw.resize( cubRaw );
		uint32 cubPacketWritten = 0, cubRawWritten = 0;
		const uint32 nResult = Audio( *m_game ).GetVoice( cubPacket > 0, m_strPacket.data(), cubPacket, &cubPacketWritten,
			cubRaw > 0, m_strRaw.data(), cubRaw, &cubRawWritten, nSampleRate );
		m_strPacket.resize( cubPacketWritten );
		m_strRaw.resize( cubRawWritten );
		return nResult;
	}

	std::tuple< uint32, uint32, uint32 > Available( uint32 nSampleRate = 16000 )
	{
		// The sizes are not initialised: a test that expects zeros also checks that the method
		// writes them when there is no voice.
		uint32 cubPacket, cubRaw;
		const uint32 nResult = Audio( *m_game ).GetAvailableVoice( &cubPacket, &cubRaw, nSampleRate );
		return { nResult, cubPacket, cubRaw };
	}

	// m_game is declared last and so destroyed first, which closes the pipe before the client that
	// made it.
	std::optional< CClient > m_ui, m_game;
	std::string m_strPacket, m_strRaw;
};

// The size is four bytes, high byte first, of which the upper two are fixed at zero, so a body
// must stay under 65536 bytes. The two bytes after it are flags.
std::string Frame( const std::string &strID, const std::string &strBody )
{
	return strID + "\0\0"s + char( strBody.size() >> 8 ) + char( strBody.size() ) + "\0\0"s + strBody;
}

// An MPEG file with a tag of version 2.3 and ten silent frames.
void WriteSong( const std::string &strFile, const std::string &strTagFrames = "" )
{
	const size_t cubTag = strTagFrames.size();
	// The tag's size has seven bits to a byte: 300 becomes 2 and 44, as 2 * 128 + 44. With two
	// bytes filled in, the frames may take up to 16383 bytes. The s suffix keeps the nulls in the
	// literal.
	std::string strSong = "ID3\3\0\0\0\0"s + char( cubTag >> 7 ) + char( cubTag & 0x7F ) + strTagFrames;
	for ( int i = 0; i < 10; i++ )
		strSong += HexBytes( "fffb9000" ) + std::string( 413, 0 );
	WriteWholeFile( strFile, strSong );
}

// Each test makes its own client after writing its files, since one releases it midway and another
// needs several in turn.
class Music : public Test, public CWorld
{};
}  // namespace

TEST_F( GameVoice, HandsOutWholeFramesInBothForms )
{
	const CTavokID idAlice = m_ui->User().GetTavokID();
	const Samples_t first = Tone( 320 ), second = Tone( 160, 1000 );
	// 2 means that nothing is being recorded, 3 that recording is on but no voice is waiting.
	EXPECT_THAT( Available(), FieldsAre( 2, 0, 0 ) );
	StartRecording();
	EXPECT_THAT( Available(), FieldsAre( 3, 0, 0 ) );

	Say( first );
	Say( second );
	// Each frame's payload has 6 bytes on top of its samples (640 and 320 bytes), and the packet
	// adds 12. The raw size is scaled to the rate: 960 * 11025 / 16000 = 661.5, cut to 661.
	EXPECT_THAT( Available( 11025 ), FieldsAre( 0, 646 + 326 + 12, 661 ) );
	EXPECT_THAT( Available( 16000000 ), FieldsAre( 0, _, 960000 ) );
	// The first frame alone needs 646 + 12 = 658 bytes, or 640 raw. One byte less gives 4 and
	// leaves the frame waiting.
	EXPECT_EQ( Take( 657, 0 ), 4u );
	EXPECT_EQ( Take( 0, 639 ), 4u );
	EXPECT_EQ( Take( 658, 0 ), 0u );
	EXPECT_EQ( m_strPacket, Packet( idAlice, RawPayload( first ) ) );
	// A frame taken in one form is gone in the other as well, so only the second is left here.
	EXPECT_EQ( Take( 0, 9000 ), 0u );
	EXPECT_EQ( m_strRaw, BytesOf( second ) );
	EXPECT_EQ( Take( 9000, 9000 ), 3u );

	// Of a game that does not ask, the oldest frames are dropped.
	for ( int16 sLevel : { 1, 2, 3 } )
		Say( Samples_t( 2045, sLevel ) );
	// The room would do for all three frames of 4090 bytes, so the first is missing because it was
	// dropped and not for lack of space.
	EXPECT_EQ( Take( 20000, 20000 ), 0u );
	EXPECT_EQ( m_strPacket, Packet( idAlice, RawPayload( Samples_t( 2045, 2 ) ) + RawPayload( Samples_t( 2045, 3 ) ) ) );
	EXPECT_EQ( m_strRaw.size(), 2 * 4090u );
}

TEST_F( GameVoice, ResamplesRawVoiceWithinTheGamesBuffer )
{
	StartRecording();
	// At 8000 Hz, 320 samples become 160, or 320 bytes. If even the first frame is too large, it
	// is cut to the buffer in whole samples, so 641 bytes of room yield 640. The rates 0 and 49
	// give no bytes, but no error either.
	const struct
	{
		uint32 m_nSampleRate;
		int m_cubRoom;
		size_t m_cubExpected;
	} rgCases[] = { { 8000, 640, 320 }, { 48000, 1920, 1914 }, { 48000, 641, 640 }, { UINT32_MAX, 640, 640 }, { 0, 640, 0 },
		{ 49, 640, 0 } };
	for ( const auto &row : rgCases )
	{
		Say( Tone( 320 ) );
		EXPECT_EQ( Take( 0, row.m_cubRoom, row.m_nSampleRate ), 0u );
		// Only the row with room for the whole upsampled frame gets a tolerance; the others must
		// match exactly.
		EXPECT_NEAR( m_strRaw.size(), row.m_cubExpected, row.m_cubRoom == 1920 ? 2 : 0 ) << row.m_nSampleRate;
	}

	// A frame that has become too large for the rest of the buffer waits for the next call.
	Say( Tone( 320 ) );
	Say( Tone( 320 ) );
	for ( int i = 0; i < 2; i++ )
	{
		// Two frames of 1276 bytes make 2552, more than the 2000 there is room for, so each call
		// gets one.
		EXPECT_EQ( Take( 0, 2000, 32000 ), 0u );
		EXPECT_EQ( m_strRaw.size(), 1276u );
	}
}

TEST_F( GameVoice, RecordsForHalfASecondMoreAndEndsWithThePipe )
{
	StartRecording();
	Audio( *m_game ).StopVoiceRecording();
	Skip( 0.3 );
	EXPECT_THAT( Available(), FieldsAre( 3, 0, 0 ) );
	// This is said after the stop but within the half second, and is still recorded. Starting
	// again must not throw it away.
	Say( Tone( 320 ) );
	Audio( *m_game ).StartVoiceRecording();
	EXPECT_THAT( Available(), FieldsAre( 0, _, 640 ) );

	Audio( *m_game ).StopVoiceRecording();
	// 0.6 seconds is past the half second, so the microphone is now off and the next start has to
	// switch it on again.
	Skip( 0.6 );
	EXPECT_FALSE( CTestMicrophone::s_bOn );
	Audio( *m_game ).StartVoiceRecording();
	EXPECT_THAT( Available(), FieldsAre( 3, 0, 0 ) );

	{
		CSpewCapture spew;
		CConCommandArgs args;
		static_cast< ConCommand * >( FindConCommandBase( "voice_game_usage" ) )->Dispatch( 0, args );
		EXPECT_THAT( spew.Take(), HasSubstr( "game is recording: TRUE\nIsMicrophoneActive() == TRUE\nGetVoiceState() == 3\n" ) );
	}

	m_game.reset();
	// Null pointers are accepted for the sizes. The clocks creep during this wait, so the 2 comes
	// from the closed pipe and not from the half second running out.
	WaitUntil( [&] { return Audio( *m_ui ).GetAvailableVoice( NULL, NULL, 0 ) == 2; } );
	Skip( 0.6 );
	EXPECT_FALSE( CTestMicrophone::s_bOn );
}

TEST_F( GameVoice, DecodesOnlySoundPackets )
{
	const CTavokID idBob( 2, k_EUniversePublic, k_EAccountTypeIndividual );
	const std::string strPacket = Packet( idBob, RawPayload( Tone( 640 ) ) );
	std::string strFlipped = strPacket;
	// Byte 100 lies in the payload, behind the 8 bytes of the ID, so the checksum no longer
	// matches.
	strFlipped[100] ^= 1;

	// With a byte too little room the result is 4, and the size written is the 1280 needed. Rates
	// of 999 and 50001 are refused, as are a packet under 12 bytes and one whose checksum is right
	// but whose speaker is invalid. A packet without payload is no error. The good packet comes
	// last because its output is compared after the loop.
	const struct
	{
		std::string m_strPacket;
		int m_cubRoom;
		uint32 m_nSampleRate;
		uint32 m_nResult;
		uint32 m_cubWritten;
	} rgCases[] = {
		{ strPacket, 1279, 16000, 4, 1280 },
		{ strPacket, 1280, 8000, 0, 640 },
		{ strPacket, 9000, 999, 5, 0 },
		{ strPacket, 9000, 50001, 5, 0 },
		{ strFlipped, 9000, 16000, 5, 0 },
		{ strPacket.substr( 0, 11 ), 9000, 16000, 5, 0 },
		{ Packet( CTavokID(), RawPayload( Tone( 640 ) ) ), 9000, 16000, 5, 0 },
		{ Packet( idBob, RateRecord( 0 ) + HexBytes( "00 0a00" ) ), 9000, 16000, 5, 0 },
		{ Packet( idBob, "\2" ), 9000, 16000, 7, 0 },
		{ Packet( idBob, "" ), 0, 16000, 0, 0 },
		{ strPacket, 1280, 16000, 0, 1280 },
	};
	std::string strOut;
	for ( const auto &row : rgCases )
	{
		SCOPED_TRACE( &row - rgCases );
		strOut.resize( row.m_cubRoom );
		// 77 is a value no row expects, so the method has to write the size itself, even on
		// failure.
		uint32 cubWritten = 77;
		EXPECT_EQ( Audio( *m_game ).DecompressVoice( row.m_strPacket.data(), row.m_strPacket.size(), strOut.data(), row.m_cubRoom,
					   &cubWritten, row.m_nSampleRate ),
			row.m_nResult );
		EXPECT_EQ( cubWritten, row.m_cubWritten );
	}
	EXPECT_EQ( strOut, BytesOf( Tone( 640 ) ) );
}

TEST_F( GameVoice, PublishedUserVersionsRecordAndDecode )
{
	// Programs built for published versions ask for interfaces by name. Recording goes through the
	// old one and decoding through both, so the two must agree on the packets.
	auto &client = *static_cast< ITavokClient012 * >( CreateInterface( ITavokClient012::k_pchInterfaceVersion, NULL ) );
	auto &oldUser =
		*static_cast< ITavokUser011 * >( client.GetITavokUser( m_game->GetUser(), m_game->GetPipe(), "TavokUser011" ) );
	auto &newUser = *static_cast< ITavokUser * >( client.GetITavokUser( m_game->GetUser(), m_game->GetPipe(), "TavokUser016" ) );
	oldUser.StartVoiceRecording();
	Say( Tone( 1600 ) );

	char rgubPacket[9000];
	Samples_t heard( 3200 );  // the spurt begins with 1,600 samples of silence
	uint32 cubPacket, cubHeard;
	ASSERT_EQ( oldUser.GetCompressedVoice( rgubPacket, sizeof( rgubPacket ), &cubPacket ), 0u );
	EXPECT_EQ(
		newUser.DecompressVoice( rgubPacket, cubPacket, heard.data(), 6400, &cubHeard, newUser.GetVoiceOptimalSampleRate() ),
		0u );
	// The second half must match sample for sample, so no resampling may take place at the rate
	// that the new version calls optimal.
	EXPECT_EQ( Samples_t( heard.begin() + 1600, heard.end() ), Tone( 1600 ) );

	// The old version cannot name a rate, and gets 11,025 Hz.
	EXPECT_EQ( oldUser.DecompressVoice( rgubPacket, cubPacket, heard.data(), 6400, &cubHeard ), 0u );
	// 3200 samples at 16000 Hz are 3200 * 11025 / 16000 = 2205 samples, at two bytes each.
	EXPECT_NEAR( cubHeard / 2, 2205, 1 );
}

TEST_F( GameVoice, ARestrictedUserNeitherRecordsNorHears )
{
	// The restriction is set on the user's friends object, which belongs to the main loop.
	OnEngine( [] { GTavokEngine().FindFirstClientUser()->UserFriends().SetUserRestrictions( k_EUserRestrictionNoChat ); } );
	Audio( *m_game ).StartVoiceRecording();
	EXPECT_FALSE( CTestMicrophone::s_bOn );
	EXPECT_THAT( Available(), FieldsAre( 6, 0, 0 ) );
	EXPECT_EQ( Take( 9000, 9000 ), 6u );

	// The packet is well formed and from the user's own ID, so the 6 can only come from the
	// restriction.
	const std::string strPacket = Packet( m_ui->User().GetTavokID(), RawPayload( Tone( 320 ) ) );
	int16 rgsHeard[320];
	uint32 cubHeard;
	EXPECT_EQ( Audio( *m_game ).DecompressVoice( strPacket.data(), strPacket.size(), rgsHeard, 640, &cubHeard, 16000 ), 6u );
}

TEST_F( GameVoice, ASettingRestartsTheDevicesOnTheMainLoop )
{
	InstallAudioLibrary();
	m_ui->Get( &IClientEngine::GetIClientFriends ).ReinitAudio();

	// A lambda without captures can reach a static. It stays empty if no recorder is created,
	// which sets a missing restart apart from one on the wrong thread.
	static std::optional< bool > s_bOnMainLoop;
	CreateVoiceRecord = []() -> IVoiceRecord * {
		s_bOnMainLoop = ThreadInMainThread();
		return new CTestMicrophone;
	};
	// Set from the test's own thread, so the restart has to be handed over to the main loop.
	static_cast< ConVar * >( FindConCommandBase( "voice_outputdevice" ) )->SetValue( 1 );
	EXPECT_THAT( s_bOnMainLoop, Optional( true ) );
}

TEST_F( Music, ReadsTagsAndTheFrontCover )
{
	// The body is a zero for the encoding, the MIME type, the kind of picture, an empty
	// description and the image. Kind 3 is the front cover.
	const auto Picture = []( char nType, const std::string &strImage ) {
		return Frame( "APIC", "\0image/jpeg\0"s + nType + '\0' + strImage );
	};
	const std::string strCover = OutputOf( "cjpeg", TestPicture( 24, 16, 3 ).ToNetpbm() );
	// Three pictures must be passed over before the right one: a cover too short to be an image, a
	// good picture of another kind, and a cover of 200 meaningless bytes.
	WriteSong( "song.mp3",
		Frame( "TPE1", "\0Zo\xEB"s ) + Frame( "TIT2", "\0A long title"s ) + Frame( "TALB", "\0Album"s ) + Picture( 3, "tiny" ) +
			Picture( 4, OutputOf( "cjpeg", TestPicture( 8, 8, 3 ).ToNetpbm() ) ) + Picture( 3, std::string( 200, 'x' ) ) +
			Picture( 3, strCover ) );
	WriteSong( "plain.mp3" );
	WriteWholeFile( "notes.txt", "no song" );

	CSpewCapture spew;
	CClient ui = CClient::Local();
	IClientAudio &audio = Audio( ui );
	for ( const char *pchFile : { "notes.txt", "missing.mp3", "", (const char *)NULL } )
		EXPECT_EQ( audio.GetAudioHandle( pchFile ), UINT32_MAX );
	// Handles count up from 0, and the refused files have not used any.
	EXPECT_EQ( audio.GetAudioHandle( "song.mp3" ), 0u );
	EXPECT_EQ( audio.GetAudioHandle( "plain.mp3" ), 1u );

	char szArtist[16], szTitle[7], szAlbum[16];
	ASSERT_TRUE( audio.GetAudioDetails( 0, szArtist, 16, szTitle, 7, szAlbum, 16 ) );
	// The tag's single byte EB becomes the two bytes C3 AB of UTF-8. The title is cut to the six
	// characters that fit with a null.
	EXPECT_EQ( szArtist + "|"s + szTitle + "|" + szAlbum, "Zo\xC3\xAB|A long|Album" );
	EXPECT_TRUE( audio.GetAudioDetails( 0, NULL, 0, NULL, 0, NULL, 0 ) );
	EXPECT_FALSE( audio.GetAudioDetails( 2, szArtist, 16, szTitle, 7, szAlbum, 16 ) );

	uint32 nWidth, nHeight;
	EXPECT_FALSE( audio.GetAudioArtSize( 1, &nWidth, &nHeight ) );
	ASSERT_TRUE( audio.GetAudioArtSize( 0, &nWidth, &nHeight ) );
	Picture_t cover{ int( nWidth ), int( nHeight ), std::string( 24 * 16 * 4, 0 ) };
	ASSERT_TRUE( audio.GetAudioArtImage( 0, cover.m_strPixels.data(), cover.m_strPixels.size() ) );
	// JPEG loses detail, so the cover is compared with what djpeg makes of the same bytes and not
	// with the picture it was made from.
	EXPECT_EQ( cover, PictureFromCommand( "djpeg", strCover ).WithChannels( 4 ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Invalid APIC image in mp3" ) );
}

TEST_F( Music, PlaysThroughTheAudioLibraryOnceItIsThere )
{
	WriteSong( "a.mp3" );
	WriteSong( "unplayable.mp3" );
	CClient ui = CClient::Local();
	IClientAudio &audio = Audio( ui );
	const uint32 hSong = audio.GetAudioHandle( "a.mp3" ), hUnplayable = audio.GetAudioHandle( "unplayable.mp3" );
	// Leaves out callbacks that have nothing to do with songs, by keeping the IDs from 2400 to
	// 2499.
	const auto TakeSongCallbacks = [&] {
		std::vector< int > vecIDs = ui.TakeCallbackIDs();
		std::erase_if( vecIDs, []( int iCallback ) { return iCallback / 100 != 24; } );
		return vecIDs;
	};

	EXPECT_FALSE( audio.PlayAudio( hSong ) );
	audio.PauseAudio();
	// Without the library nothing can play, but a pause is still announced, with the handle that
	// stands for no song.
	EXPECT_EQ( ui.WaitFor< SongPaused_t >().m_hSong, UINT32_MAX );

	InstallAudioLibrary();
	EXPECT_TRUE( audio.PlayAudio( hSong ) );
	// The song is already running. The library gets no resume for this call: its events show a
	// pause directly after the play.
	audio.UnPauseAudio();
	audio.PauseAudio();
	audio.UnPauseAudio();
	// Playing a song that is already on stops it and starts it afresh, as the "stop" and "play" in
	// the events show.
	EXPECT_TRUE( audio.PlayAudio( hSong ) );
	EXPECT_FALSE( audio.PlayAudio( hUnplayable ) );
	EXPECT_FALSE( audio.PlayAudio( 2 ) );
	EXPECT_THAT( TakeSongCallbacks(), ElementsAre( 2402, 2401, 2404, 2403, 2404, 2402, 2401, 2402 ) );

	// The client goes first, so that the library's shutdown is among the events.
	ui.Release();
	EXPECT_EQ( TakeAudioEvents(),
		"init 0 44100 16 2\nplay a.mp3\npause a.mp3\nresume a.mp3\nstop a.mp3\nplay a.mp3\nstop a.mp3\nshutdown\n" );
}

TEST_F( Music, ThePlaylistOutlivesTheUser )
{
	WriteSong( "a.mp3" );
	WriteSong( "b.mp3" );
	WriteSong( ".mp3" );
	// The list has leading blanks, both kinds of line ending, an empty line, a name that is only
	// an extension, a missing file and no final line break. Two songs must come out of it.
	WriteWholeFile( "other.m3u", "  a.mp3\r\n.mp3\nmissing.mp3\n\nb.mp3" );
	{
		CClient ui = CClient::Local();
		EXPECT_FALSE( Audio( ui ).SaveCurrentPlaylistToFile( "other.m3u" ) );
		EXPECT_FALSE( Audio( ui ).LoadPlaylistFromFile( NULL ) );
		EXPECT_TRUE( Audio( ui ).LoadPlaylistFromFile( "other.m3u" ) );
		EXPECT_FALSE( Audio( ui ).SaveCurrentPlaylistToFile( NULL ) );
		// Only handles 0 and 1 exist, since the bad entries were given none.
		EXPECT_FALSE( Audio( ui ).AddSongToPlaylist( 2 ) );
		EXPECT_TRUE( Audio( ui ).AddSongToPlaylist( 0 ) );
		EXPECT_TRUE( Audio( ui ).RemoveSongFromPlaylist( 0 ) );
		// No call asked for this file: the list is saved when it changes. Adding a.mp3 again made
		// a, b, a, and the removal took out the first of the two a entries only.
		EXPECT_EQ( ReadWholeFile( "tavokplaylist.m3u" ), HomePath( "b.mp3\n" ) + HomePath( "a.mp3\n" ) + '\0' );
	}
	{
		CClient ui = CClient::Local();
		Audio( ui ).ShufflePlayList();
		EXPECT_EQ( Audio( ui ).GetPlayListCount(), 2u );
		// The argument is a song's handle and not its place: after the first removal, place 1
		// would be past the end. This also makes the order left by the shuffle irrelevant.
		EXPECT_TRUE( Audio( ui ).RemoveSongFromPlaylist( 0 ) && Audio( ui ).RemoveSongFromPlaylist( 1 ) );
	}
	// The emptied list must have been saved too, or a new client would find the two songs again.
	EXPECT_EQ( Audio( CClient::Local() ).GetPlayListCount(), 0u );
}
