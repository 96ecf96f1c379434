// Voice for games.

#include "clientdll/voice/clientaudio.h"

#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/apidebug.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/friends/userfriends.h"
#include "clientdll/user/user.h"
#include "clientdll/voice/p2pvoicemodule.h"
#include "core1/checksum_crc.h"
#include "core1/convar.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"

static constexpr int k_cubPacketOverhead = sizeof( CTavokID ) + sizeof( CRC32_t );
static constexpr uint32 k_cubMaxVoiceDataStored = 8192;
static constexpr double k_flSecondsRecordingAfterStop = 0.5;

static void PrintVoiceUsageCommand( uintptr_t, CConCommandArgs &, ConCommand * )
{
	GTavokEngine().RunOnMainLoop( [] {
		if ( CUser *pUser = GTavokEngine().FindFirstClientUser() )
			pUser->GetClientAudio().PrintVoiceUsage();
	} );
}
static ConCommand s_commandVoiceGameUsage(
	"voice_game_usage", PrintVoiceUsageCommand, "displays information about the game's use of Tavok voice" );

static uint64 ScaleToRate( uint64 nAtVoiceRate, uint32 nSampleRate )
{
	return nAtVoiceRate * nSampleRate / k_nVoiceSampleRate;
}

CClientAudio::CClientAudio( CUser &user ) : CUserPart( user ), m_user( user )
{
	LoadPlaylistFromFile( m_PlaylistFile );
}

void CClientAudio::StartVoiceRecording()
{
	m_user.GetCMInterface().LogConnectionState(
		CFormatBuffer< 128 >( "StartVoiceRecording() (was recording: %d)", m_bRecording ) );
	if ( m_bRecording || m_user.UserFriends().BChatRestricted() )
		return;

	// After a short release of the talk key, the game still gets what was said before.
	if ( !std::exchange( m_flRecordingStopTime, std::nullopt ) )
		DropVoiceChunks( m_qVoiceChunks.Count() );
	m_bRecording = true;
	m_hRecordPipe = GTavokEngine().GetCurrentServerPipe();
	if ( IP2PVoiceSingleton *pEngine = GetP2PVoiceSingleton() )
		pEngine->StartMicrophone( this );
}

void CClientAudio::StopVoiceRecording()
{
	m_user.GetCMInterface().LogConnectionState(
		CFormatBuffer< 128 >( "StopVoiceRecording() (was recording: %d)", m_bRecording ) );
	if ( !std::exchange( m_bRecording, false ) )
		return;

	m_flRecordingStopTime = Plat_FloatTime();
	if ( IP2PVoiceSingleton *pEngine = GetP2PVoiceSingleton() )
		pEngine->StopMicrophone( this );
}

void CClientAudio::ResetVoiceRecording()
{
	m_user.GetCMInterface().LogConnectionState(
		CFormatBuffer< 128 >( "ResetVoiceRecording() (was recording: %d) (last get voice time: %d seconds ago)", m_bRecording,
			m_rtimeLastGetVoiceCall.CSecsPassed() ) );
	m_bRecording = false;
	m_flRecordingStopTime.reset();
	m_hRecordPipe = -1;
	DropVoiceChunks( m_qVoiceChunks.Count() );
	if ( IP2PVoiceSingleton *pEngine = GetP2PVoiceSingleton() )
	{
		pEngine->StopMicrophone( this );
		pEngine->ResetDecoders();
	}
}

void CClientAudio::OnPipeReleased( HTavokPipe hPipe )
{
	if ( hPipe == m_hRecordPipe )
		ResetVoiceRecording();
}

void CClientAudio::CheckMicrophone()
{
	ZPROF_SCOPE( "CUser.RunFrame() -- CheckMicrophone", ClientDLL );
	IP2PVoiceSingleton *pEngine = GetP2PVoiceSingleton();
	if ( !pEngine || !GTavokEngine().BP2PVoiceEnabled() || ( !m_bRecording && !m_flRecordingStopTime ) )
		return;

	if ( pEngine->IsMicrophoneActive() && pEngine->GetMicrophoneBuffer()->TellPut() > 0 )
	{
		const CUtlBuffer &bufPayload = *pEngine->GetMicrophoneBuffer(), &bufRaw = *pEngine->GetMicrophoneBufferRaw();
		VoiceChunk_t chunk;
		chunk.m_vecPayload.SetFromArray( static_cast< const uint8 * >( bufPayload.Base() ), bufPayload.TellPut() );
		chunk.m_vecRaw.SetFromArray( static_cast< const uint8 * >( bufRaw.Base() ), bufRaw.TellPut() );
		m_qVoiceChunks.AddToTail( std::move( chunk ) );
		m_cubVoiceDataStored += bufPayload.TellPut();
		m_cubRawVoiceDataStored += bufRaw.TellPut();
		while ( m_cubVoiceDataStored > k_cubMaxVoiceDataStored )
			DropVoiceChunks( 1 );
	}

	if ( m_flRecordingStopTime && Plat_FloatTime() > *m_flRecordingStopTime + k_flSecondsRecordingAfterStop )
		m_flRecordingStopTime.reset();
}

// Drops the oldest chunks of the queue.
void CClientAudio::DropVoiceChunks( int cChunks )
{
	for ( ; cChunks > 0; cChunks-- )
	{
		const VoiceChunk_t chunk = m_qVoiceChunks.PopHead();
		m_cubVoiceDataStored -= chunk.m_vecPayload.Count();
		m_cubRawVoiceDataStored -= chunk.m_vecRaw.Count();
	}
}

EVoiceResult CClientAudio::GetVoiceState() const
{
	if ( !m_user.UserFriends().GetVoiceSystem() )
		return k_EVoiceResultNotInitialized;
	if ( m_user.UserFriends().BChatRestricted() )
		return k_EVoiceResultRestricted;
	if ( !m_qVoiceChunks.IsEmpty() )
		return k_EVoiceResultOK;
	return m_bRecording || m_flRecordingStopTime ? k_EVoiceResultNoData : k_EVoiceResultNotRecording;
}

EVoiceResult CClientAudio::GetAvailableVoice( uint32 *pcubCompressed, uint32 *pcubRaw, uint32 nSampleRate )
{
	if ( pcubCompressed )
		*pcubCompressed = m_cubVoiceDataStored > 0 ? m_cubVoiceDataStored + k_cubPacketOverhead : 0;
	if ( pcubRaw )
		*pcubRaw = uint32( std::min< uint64 >( ScaleToRate( m_cubRawVoiceDataStored, nSampleRate ), UINT32_MAX ) );
	return GetVoiceState();
}

EVoiceResult CClientAudio::GetVoice( bool bWantCompressed, void *pvDest, int32 cubDest, uint32 *pcubWritten, bool bWantRaw,
	void *pvRawDest, int32 cubRawDest, uint32 *pcubRawWritten, uint32 nSampleRate )
{
	m_rtimeLastGetVoiceCall = CRTime();
	if ( bWantCompressed && pcubWritten )
		*pcubWritten = 0;
	if ( bWantRaw && pcubRawWritten )
		*pcubRawWritten = 0;
	if ( const EVoiceResult eState = GetVoiceState() )
		return eState;

	const bool bNoDest = bWantCompressed && ( !pvDest || !pcubWritten );
	const bool bNoRawDest = bWantRaw && ( !pvRawDest || !pcubRawWritten );
	if ( bNoDest && g_bAPIDebuggingActive )
		APIWarning( "Asked for compressed data, but passed in an invalid buffer or bytes written pointer\n" );
	else if ( bNoRawDest && g_bAPIDebuggingActive )
		APIWarning( "Asked for raw data, but passed in an invalid invalid buffer or bytes written pointer\n" );

	const VoiceChunk_t &oldest = m_qVoiceChunks.Element( m_qVoiceChunks.Head() );
	if ( bNoDest || bNoRawDest || ( bWantCompressed && oldest.m_vecPayload.Count() + k_cubPacketOverhead > cubDest ) ||
		( bWantRaw && oldest.m_vecRaw.Count() > cubRawDest ) )
		return k_EVoiceResultBufferTooSmall;

	const int cChunksCompressed = bWantCompressed ? WritePacket( pvDest, cubDest, pcubWritten ) : 0;
	const int cChunksRaw = bWantRaw ? WriteRawVoice( pvRawDest, cubRawDest, pcubRawWritten, nSampleRate ) : 0;
	DropVoiceChunks( std::max( cChunksCompressed, cChunksRaw ) );
	return k_EVoiceResultOK;
}

// Returns how many chunks it has written.
int CClientAudio::WritePacket( void *pvDest, int cubDest, uint32 *pcubWritten ) const
{
	CUtlBuffer buf( pvDest, cubDest );
	buf.PutUint64( m_user.GetTavokID().ToUint64() );

	int cChunks = 0;
	for ( const VoiceChunk_t &chunk : m_qVoiceChunks )
	{
		if ( buf.TellPut() + chunk.m_vecPayload.Count() + int( sizeof( CRC32_t ) ) > cubDest )
			break;
		buf.Put( chunk.m_vecPayload.Base(), chunk.m_vecPayload.Count() );
		cChunks++;
	}

	buf.PutUnsignedInt( CRC32_ProcessSingleBuffer( pvDest, buf.TellPut() ) );
	*pcubWritten = buf.TellPut();
	return cChunks;
}

// Returns how many chunks it has written. At a high rate a chunk grows. If the first one then does not fit, its end is
// cut off; a later one stays for the next call.
int CClientAudio::WriteRawVoice( void *pvDest, int cubDest, uint32 *pcubWritten, uint32 nSampleRate ) const
{
	CUtlBuffer buf( pvDest, cubDest );
	CUtlVector< int16 > vecResampled;
	int cubRoomAtVoiceRate = cubDest;
	int cChunks = 0;
	for ( const VoiceChunk_t &chunk : m_qVoiceChunks )
	{
		const std::span samples(
			reinterpret_cast< const int16 * >( chunk.m_vecRaw.Base() ), chunk.m_vecRaw.Count() / sizeof( int16 ) );
		const uint64 cSamplesOut = ScaleToRate( samples.size(), nSampleRate );
		const uint64 cSamplesRoom = ( cubDest - buf.TellPut() ) / sizeof( int16 );
		cubRoomAtVoiceRate -= chunk.m_vecRaw.Count();
		if ( cubRoomAtVoiceRate < 0 || ( cSamplesOut > cSamplesRoom && cChunks > 0 ) )
			break;

		cChunks++;
		if ( cSamplesOut == samples.size() )
		{
			buf.Put( samples.data(), int( samples.size_bytes() ) );
		}
		else if ( cSamplesOut > 0 )
		{
			double flPos = 0;
			vecResampled.SetCount( int( std::min( cSamplesOut, cSamplesRoom ) ) );
			const int cSamples =
				ResampleLinear( samples, double( samples.size() ) / double( cSamplesOut ), &flPos, vecResampled );
			buf.Put( vecResampled.Base(), cSamples * sizeof( int16 ) );
		}
	}
	*pcubWritten = buf.TellPut();
	return cChunks;
}

EVoiceResult CClientAudio::GetCompressedVoice( void *pvDest, int32 cubDest, uint32 *pcubWritten )
{
	return GetVoice( true, pvDest, cubDest, pcubWritten, false, NULL, 0, NULL, 11025 );
}

EVoiceResult CClientAudio::DecompressVoice(
	const void *pvPacket, int32 cubPacket, void *pvDest, int32 cubDest, uint32 *pcubWritten, uint32 nSampleRate )
{
	uint32 cubIgnored;
	uint32 &cubWritten = pcubWritten ? *pcubWritten : cubIgnored;
	cubWritten = 0;

	IP2PVoiceSingleton *pEngine = GetP2PVoiceSingleton();
	if ( !pEngine )
		return k_EVoiceResultNotInitialized;
	if ( m_user.UserFriends().BChatRestricted() )
		return k_EVoiceResultRestricted;
	if ( !pvPacket || cubPacket < k_cubPacketOverhead )
		return k_EVoiceResultDataCorrupted;
	if ( !BIsValidSampleRate( nSampleRate ) )
	{
		if ( g_bAPIDebuggingActive )
			APIWarning( "invalid sample rate %d passed into DecompressVoice()\n", nSampleRate );
		return k_EVoiceResultDataCorrupted;
	}

	CUtlBuffer buf( pvPacket, cubPacket, CUtlBuffer::READ_ONLY );
	const CTavokID tavokIDSpeaker( buf.GetUint64() );
	buf.SeekGet( CUtlBuffer::SEEK_TAIL, sizeof( CRC32_t ) );
	const CRC32_t crcActual = CRC32_ProcessSingleBuffer( pvPacket, buf.TellGet() );
	if ( buf.GetUnsignedInt() != crcActual || !tavokIDSpeaker.IsValid() )
		return k_EVoiceResultDataCorrupted;

	return EVoiceResult( pEngine->DecompressVoice( tavokIDSpeaker, static_cast< const uint8 * >( pvPacket ) + sizeof( CTavokID ),
		cubPacket - k_cubPacketOverhead, pvDest, pvDest ? cubDest : 0, &cubWritten, nSampleRate ) );
}

void CClientAudio::PrintVoiceUsage()
{
	CFriendsVoice &voice = m_user.UserFriends().GetVoice();
	Msg( "game is recording: %s\n", m_bRecording ? "TRUE" : "FALSE" );
	Msg( "IsMicrophoneActive() == %s\n", m_bRecording ? "TRUE" : "FALSE" );
	Msg( "GetVoiceState() == %d\n", GetVoiceState() );
	Msg( "m_qVoiceChunks == %d\n", m_qVoiceChunks.Count() );
	Msg( "m_cubVoiceDataStored == %d\n", m_cubVoiceDataStored );
	Msg( "m_hRecordPipe == %d\n", m_hRecordPipe );
	Msg( "m_rtimeLastGetVoiceCall.CSecsPassed() == %d\n", m_rtimeLastGetVoiceCall.CSecsPassed() );
	Msg( "IsPushToTalkEnabled() == %d\n", voice.IsPushToTalkEnabled() );
	Msg( "IsInGameVoiceSpeaking() == %d\n", voice.IsInGameVoiceSpeaking() );
}

void CClientAudio::VoiceChunk_t::Validate( CValidator &validator, const char * )
{
	ValidateOwned( m_vecPayload, m_vecRaw );
}

DEFINE_VALIDATE( CClientAudio, m_qVoiceChunks, m_vecAudioEntries, m_vecPlayOrder, m_PlaylistFile )
