#include "common/messages/msgbase.h"

#include "common/log/logger.h"
#include "core0/memalloc.h"
#include "core1/convar.h"

#include <algorithm>

namespace
{
ConVar s_bMsgErrorDump( "@bMsgErrorDump", "0", FCVAR_TUNABLE );

constexpr uint32 k_cubPerDumpLine = 16;
constexpr uint32 k_cubVarDataDumpMax = 1024;

// DumpMsg must not log the bodies of these: they hold passwords, login keys, tickets or tokens.
constexpr EMsg k_rgeMsgsWithSecrets[] = {
	k_EMsgClientLogOn_Deprecated,
	k_EMsgClientContentServerLogOn_Deprecated,
	k_EMsgClientLogOnWithCredentials_Deprecated,
	k_EMsgClientLogOnWithHash_Deprecated,
	k_EMsgClientAnonUserLogOn_Deprecated,
	k_EMsgClientRequestForgottenPasswordEmail,
	k_EMsgClientRequestForgottenPasswordEmail3,
	k_EMsgClientUFSLoginRequest,
	k_EMsgClientGameConnectTokens,
	k_EMsgClientGamesPlayed,
	k_EMsgClientGamesPlayedNoDataBlob,
	k_EMsgClientGamesPlayedWithDataBlob,
	k_EMsgGSPlayerList,
	k_EMsgClientAuthList_Deprecated,
	k_EMsgClientAuthList,
	k_EMsgClientLogOnResponse,
	k_EMsgClientAccountInfo,
	k_EMsgClientSessionToken,
	k_EMsgClientGetDepotDecryptionKeyResponse,
	k_EMsgClientGetAppBetaPasswordsResponse,
	k_EMsgClientNewLoginKey,
	k_EMsgClientLogon,
	k_EMsgClientUpdateMachineAuth,
	k_EMsgClientRequestMachineAuth,
	k_EMsgClientEmailChange4,
	k_EMsgClientGetCDNAuthTokenResponse,
	k_EMsgClientLogonGameServer,
	k_EMsgClientRequestWebAPIAuthenticateUserNonceResponse,
	k_EMsgClientRequestOAuthTokenForAppResponse,
	k_EMsgPICSProductInfoRequest,
	k_EMsgPICSAccessTokenResponse,
	k_EMsgClientCreateAccount3,
	k_EMsgClientResetForgottenPassword4,
	k_EMsgClientVerifyPassword,
	k_EMsgClientPasswordChange3,
	k_EMsgClientPersonalQAChange3,
	k_EMsgClientRequestChangeMail,
	k_EMsgClientRequestValidationMail,
	k_EMsgClientRequestAccountData,
};

#define LOG_DUMP( ... ) CLogger::Log( k_ELogGroupNetwork, k_ESpewMessage, 5, 1, __VA_ARGS__ )

void DumpBytes( const uint8 *pubData, uint32 cubData, const char *pchSeparator )
{
	for ( uint32 iLine = 0; iLine < cubData; iLine += k_cubPerDumpLine )
	{
		CUtlStringBuilder strHex, strText;
		for ( uint32 i = iLine; i < std::min( iLine + k_cubPerDumpLine, cubData ); i++ )
		{
			strHex.AppendFormat( "%02X ", pubData[i] );
			strText.AppendChar( pubData[i] < ' ' || pubData[i] == '%' ? '.' : pubData[i] );
		}
		LOG_DUMP( "%s%s%s\n", strHex.Get(), pchSeparator, strText.Get() );
	}
}
}  // namespace

CMsgBase::CMsgBase( uint32 cubHdr, uint32 cubStruct, uint32 cubReserve )
	: m_cubPkt( cubHdr + cubStruct ), m_cubMsgHdr( cubHdr ), m_cubStruct( cubStruct ), m_bOwnsPkt( true )
{
	AllocOwnBuffer( CubFixed() + std::min( cubReserve, k_cubMaxExpectedMsgDataSize ) );
	memset( m_pubPkt, 0, CubFixed() );
}

CMsgBase::CMsgBase( uint32 cubHdr, uint32 cubStruct, const uint8 *pubPkt, uint32 cubPkt, HConnection hConnection )
	: m_cubMsgHdr( cubHdr ), m_cubStruct( cubStruct )
{
	Assert( !cubPkt || ( cubPkt >= ( cubHdr + cubStruct ) ) );
	View( pubPkt, cubPkt, hConnection );
}

void CMsgBase::SetFromPacket( IMsgNetPacket *pPacket )
{
	AssertMsg( !m_bOwnsPkt, "Message %s constructed to be sent but was received instead. Use the default constructor instead.",
		PchMsgNameFromEMsg( GetHeaderEMsg() ) );
	FreeOwnBuffer();
	View( pPacket->PubData(), pPacket->CubData(), pPacket->GetHConnection() );
	Assert( !m_cubPkt || ( m_cubPkt >= ( m_cubMsgHdr + m_cubStruct ) ) );
}

void CMsgBase::View( const uint8 *pubPkt, uint32 cubPkt, HConnection hConnection )
{
	m_cubPkt = cubPkt;
	m_hConnection = hConnection;
	m_bOwnsPkt = false;
	m_bTooShort = cubPkt < CubFixed();
	if ( !m_bTooShort )
	{
		PointAt( const_cast< uint8 * >( pubPkt ) );
		return;
	}

	AllocOwnBuffer( CubFixed() );
	uint8 *pubPadding = std::copy_n( pubPkt, cubPkt, m_pubPkt );
	memset( pubPadding, 0, CubFixed() - cubPkt );
}

void CMsgBase::PointAt( uint8 *pubPkt )
{
	m_pubPkt = pubPkt;
	m_pubBody = pubPkt + m_cubMsgHdr;
	m_pubReadPos = PubVarData();
}

void CMsgBase::AllocOwnBuffer( uint32 cubBuffer )
{
	PointAt( static_cast< uint8 * >( g_pMemAllocTavok->Alloc( cubBuffer ) ) );
	m_cubOwnBuffer = cubBuffer;
}

void CMsgBase::FreeOwnBuffer()
{
	if ( std::exchange( m_cubOwnBuffer, 0 ) != 0 )
		g_pMemAllocTavok->Free( m_pubPkt );
}

void CMsgBase::AddVarData( const void *pvData, uint32 cubData )
{
	const uint64 cubNeeded = uint64( m_cubPkt ) + cubData;
	const bool bCanAppend = m_bOwnsPkt && cubNeeded <= INT32_MAX;
	Assert( bCanAppend );
	if ( !bCanAppend || cubData == 0 )
		return;

	// Free the old buffer last, since pvData may point into it.
	uint8 *pubOutgrown = NULL;
	if ( cubNeeded > m_cubOwnBuffer )
	{
		pubOutgrown = m_pubPkt;
		const ptrdiff_t iReadPos = m_pubReadPos - m_pubPkt;
		AllocOwnBuffer( std::max< uint32 >( cubNeeded, 2 * m_cubOwnBuffer ) );
		memcpy( m_pubPkt, pubOutgrown, m_cubPkt );
		m_pubReadPos = m_pubPkt + iReadPos;
	}
	memcpy( m_pubPkt + m_cubPkt, pvData, cubData );
	m_cubPkt = cubNeeded;
	g_pMemAllocTavok->Free( pubOutgrown );
}

void CMsgBase::AddStrData( const char *pchIn )
{
	Assert( pchIn );
	if ( pchIn )
		AddVarData( pchIn, strlen( pchIn ) + 1 );
}

void CMsgBase::ClearVarData()
{
	m_cubPkt -= CubVarData();
	m_pubReadPos = PubVarData();
}

bool CMsgBase::BSkipVarData( uint32 cubData )
{
	if ( int64( cubData ) > CubReadRemaining() )
	{
		DumpMsg();
		return false;
	}
	m_pubReadPos += cubData;
	return true;
}

bool CMsgBase::BReadVarData( void *pvData, uint32 cubData )
{
	const uint8 *pubField = m_pubReadPos;
	if ( !BSkipVarData( cubData ) )
		return false;
	std::copy_n( pubField, cubData, static_cast< uint8 * >( pvData ) );
	return true;
}

// Returns the next string and moves past it. Returns NULL if it does not end within the packet and within cubMax bytes.
const char *CMsgBase::PchTakeStr( uint32 cubMax )
{
	const char *pchText = reinterpret_cast< const char * >( m_pubReadPos );
	const uint32 cubSearched = std::min< uint32 >( std::max( CubReadRemaining(), 0 ), cubMax );
	const uint32 cchText = strnlen( pchText, cubSearched );
	if ( cchText == cubSearched )
	{
		DumpMsg();
		return NULL;
	}
	m_pubReadPos += cchText + 1;
	return pchText;
}

bool CMsgBase::BReadStr( char *pchBuf, int cubBuf )
{
	const char *pchText = PchTakeStr( std::max( cubBuf, 0 ) );
	if ( pchText )
		strcpy( pchBuf, pchText );
	return pchText != NULL;
}

bool CMsgBase::BReadStr( CUtlString *pstr )
{
	const char *pchText = pstr ? PchTakeStr( UINT32_MAX ) : NULL;
	if ( pchText )
		pstr->Set( pchText );
	return pchText != NULL;
}

void CMsgBase::DumpMsg() const
{
	if ( !s_bMsgErrorDump.GetBool() )
		return;

	const bool bShowContent = std::ranges::count( k_rgeMsgsWithSecrets, GetHeaderEMsg() ) == 0;
	const uint32 cubBodyShown = std::clamp( m_cubPkt, m_cubMsgHdr, CubFixed() ) - m_cubMsgHdr;
	const uint32 cubVarDataShown = std::min( CubVarData(), k_cubVarDataDumpMax );

	LOG_DUMP( "Packet dump: raw size %u, header size %u, body size %u, var size %u\n", m_cubPkt, m_cubMsgHdr, m_cubStruct,
		CubVarData() );
	if ( bShowContent )
		LOG_DUMP( "Header dump: %s\n", GetHeaderDescription() );

	LOG_DUMP( "Struct dump: %u bytes\n", m_cubStruct );
	if ( bShowContent )
		DumpBytes( m_pubBody, cubBodyShown, "; " );

	LOG_DUMP( "VarData dump: %u bytes\n", cubVarDataShown );
	if ( bShowContent )
		DumpBytes( PubVarData(), cubVarDataShown, " ; " );
}
