#include "clientdll/user/base/usageevents.h"

#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/baseusermessages.h"
#include "common/messages/msgbase.h"
#include "common/settings/deployment.h"
#include "core1/fileio.h"
#include "core1/validate.h"

namespace
{
// The keys of a queued event. One that has k_szKeyAppEvent is about an app, any other about the client.
constexpr char k_szKeyAppEvent[] = "1";
constexpr char k_szKeyGameID[] = "2";
constexpr char k_szKeyOffline[] = "3";
constexpr char k_szKeyExtraInfo[] = "4";
constexpr char k_szKeyClientEvent[] = "5";
constexpr char k_szKeyPayloadSize[] = "6";
constexpr char k_szKeyPayloadHex[] = "7";

constexpr int32 k_eUsageEventGUIElements = 5;
constexpr int64 k_cMicroSecGUIUsageDelay = 300'000'000;

CFormatBuffer< 64 > QueueFilePath( uint32 unAccountID )
{
	return CFormatBuffer< 64 >( "config/tavokevents_%d.pkv", int32( unAccountID ) );
}

// Keeps casual readers out of the file. A second call restores the bytes.
void ScrambleAppEventsBuffer( CUtlBuffer &buf )
{
	uint32 unMask = Q_strtoui64( g_UsageEventFileMask.GetString(), NULL, 10 );
	uint8 *pubData = static_cast< uint8 * >( buf.Base() );
	for ( int i = 0; i < buf.TellPut(); i++ )
		pubData[i] ^= uint8( unMask >> i % 24 );
}

// Returns no tree if the file cannot be read, and an empty one if it is damaged.
CKeyValuesAutoDelete LoadQueue( uint32 unAccountID )
{
	CUtlBuffer buf;
	if ( !BLoadFileIntoBuffer( QueueFilePath( unAccountID ), buf, false ) )
		return CKeyValuesAutoDelete();

	ScrambleAppEventsBuffer( buf );
	CKeyValuesAutoDelete pkvQueue( new KeyValues( "AppEvents" ) );
	if ( !pkvQueue->ReadAsBinary( buf ) )
		pkvQueue.Assign( new KeyValues( "AppEvents" ) );
	return pkvQueue;
}
}  // namespace

CUsageEvents::CUsageEvents( CBaseUser &user )
	: CUserPart( user ), m_user( user ),
	  m_CallbackTavokServersConnected( user.GetHTavokUser(), this, &CUsageEvents::OnTavokServersConnected )
{}

void CUsageEvents::TrackClientEvent( int32 eEvent, const void *pvPayload, int32 cubPayload )
{
	cubPayload = pvPayload ? std::max( cubPayload, 0 ) : 0;
	if ( m_user.BLoggedOn() )
		return SendClientEvent( eEvent, pvPayload, cubPayload );

	CUtlString strHex;
	if ( cubPayload > 0 )
		strHex.BinaryToHex( false, static_cast< const uint8 * >( pvPayload ), cubPayload );
	KeyValues &event = AppendToQueue();
	event.SetInt( k_szKeyClientEvent, eEvent );
	event.SetInt( k_szKeyPayloadSize, cubPayload );
	event.SetString( k_szKeyPayloadHex, strHex );
	SaveQueue();
}

void CUsageEvents::TrackAppEvent( CGameID gameID, int32 eEvent, const char *pchExtraInfo )
{
	bool bOffline = GTavokEngine().GetOfflineMode();
	if ( m_user.BLoggedOn() )
		return SendAppEvent( gameID, eEvent, bOffline, pchExtraInfo ? pchExtraInfo : "" );

	KeyValues &event = AppendToQueue();
	event.SetInt( k_szKeyAppEvent, eEvent );
	event.SetUint64( k_szKeyGameID, gameID.ToUint64() );
	event.SetInt( k_szKeyOffline, bOffline );
	event.SetString( k_szKeyExtraInfo, pchExtraInfo );
	SaveQueue();
}

void CUsageEvents::SendClientEvent( int32 eEvent, const void *pvPayload, int32 cubPayload )
{
	CClientMsg< MsgClientTavokUsageEvent_t > msg;
	msg.Body() = { eEvent, uint32( cubPayload ) };
	if ( cubPayload > 0 )
		msg.AddVarData( pvPayload, cubPayload );
	m_user.GetCMInterface().BSendClientMsg( msg );
}

void CUsageEvents::SendAppEvent( CGameID gameID, int32 eEvent, uint8 bOffline, const char *pchExtraInfo )
{
	CClientMsg< MsgClientAppUsageEvent_t > msg;
	msg.Body() = { eEvent, gameID.ToUint64(), bOffline };
	msg.AddStrData( pchExtraInfo );
	m_user.GetCMInterface().BSendClientMsg( msg );
}

void CUsageEvents::SendQueuedEvent( KeyValues &event )
{
	if ( event.FindKey( k_szKeyAppEvent ) )
	{
		return SendAppEvent( CGameID( event.GetUint64( k_szKeyGameID ) ), event.GetInt( k_szKeyAppEvent ),
			event.GetInt( k_szKeyOffline ), event.GetString( k_szKeyExtraInfo ) );
	}

	// The file may have been tampered with, so the recorded size can only shorten the payload.
	std::string_view hex = event.GetString( k_szKeyPayloadHex );
	CUtlVector< uint8 > vecPayload;
	vecPayload.SetCount( hex.size() / 2 );
	uint32 cubDecoded = Q_hextobinary( hex.data(), hex.size(), vecPayload.Base(), vecPayload.Count() );
	uint32 cubRecorded = event.GetInt( k_szKeyPayloadSize );
	SendClientEvent( event.GetInt( k_szKeyClientEvent ), vecPayload.Base(), std::min( cubDecoded, cubRecorded ) );
}

// Saving replaces the account's file, so the queue must begin with what that file holds. Events from before any account
// was known go to the first account; those of another account stay in its own file.
KeyValues &CUsageEvents::AppendToQueue()
{
	uint32 unAccountID = m_user.GetTavokID().GetAccountID();
	if ( unAccountID != m_unAccountIDOfQueue && m_unAccountIDOfQueue != 0 )
		m_kvAppEvents->Clear();

	bool bBegins = unAccountID != m_unAccountIDOfQueue || m_kvAppEvents->IsEmpty();
	m_unAccountIDOfQueue = unAccountID;
	if ( CKeyValuesAutoDelete pkvStored = bBegins && unAccountID != 0 ? LoadQueue( unAccountID ) : CKeyValuesAutoDelete() )
	{
		for ( KeyValues *pEvent = m_kvAppEvents->GetFirstSubKey(); pEvent; pEvent = pEvent->GetNextKey() )
			pEvent->CopySubKeysTo( pkvStored->CreateNewKey() );
		m_kvAppEvents.Assign( pkvStored.Detach() );
	}
	return *m_kvAppEvents->CreateNewKey();
}

// A failure is not reported: these are statistics, and the next event writes the whole queue again.
void CUsageEvents::SaveQueue()
{
	CUtlBuffer buf( 0, 1024 );
	if ( !m_kvAppEvents->WriteAsBinary( buf ) )
		return;

	ScrambleAppEventsBuffer( buf );
	auto path = QueueFilePath( m_unAccountIDOfQueue );
	if ( BCreateParentDirectories( path ) )
		(void)BReplaceFile( buf, path );
}

void CUsageEvents::OnTavokServersConnected( TavokServersConnected_t * )
{
	CTavokID tavokID = m_user.GetTavokID();
	if ( tavokID.GetEAccountType() == k_EAccountTypeAnonUser )
		return;
	AssertAs( m_user.BLoggedOn(), "BLoggedOn()" );

	CKeyValuesAutoDelete pkvStored = LoadQueue( tavokID.GetAccountID() );
	if ( !pkvStored )
		return;

	for ( KeyValues *pEvent = pkvStored->GetFirstSubKey(); pEvent; pEvent = pEvent->GetNextKey() )
		SendQueuedEvent( *pEvent );
	m_kvAppEvents->Clear();
	BUnlinkFile( QueueFilePath( tavokID.GetAccountID() ) );
}

DEFINE_VALIDATE( CUsageEvents, m_kvAppEvents )

void CClientGUIUsage::OnAccountChanged( CTavokID )
{
	m_dictUsage.RemoveAll();
	m_ScheduledFlush.Cancel();
}

void CClientGUIUsage::Track( const char *pchElement )
{
	std::string_view path = pchElement ? pchElement : "";
	while ( !path.empty() )
	{
		int cKnown = m_dictUsage.Count();
		m_dictUsage.FindOrInsert( CUtlString( path ) );
		if ( m_dictUsage.Count() > cKnown && !m_ScheduledFlush.BIsScheduled() )
			m_ScheduledFlush.Schedule( k_cMicroSecGUIUsageDelay );

		size_t iSeparator = path.rfind( '\\' );
		path = path.substr( 0, iSeparator == path.npos ? 0 : iSeparator );
	}
}

void CClientGUIUsage::ScheduledFlushUsage()
{
	if ( !m_user.BLoggedOn() )
		return m_ScheduledFlush.Schedule( k_cMicroSecGUIUsageDelay );

	KeyValues stats( "stats" );
	for ( auto &[strElement, bReported] : m_dictUsage )
	{
		if ( !std::exchange( bReported, true ) )
			stats.CreateNewKey()->SetString( strElement );
	}

	CUtlBuffer buf( 0, 1024 );
	if ( stats.WriteAsBinary( buf ) )
		m_user.TrackTavokUsageEvent( k_eUsageEventGUIElements, buf.Base(), buf.TellPut() );
}
