// The six old logon requests. Their variable data grew with each version of the protocol, so a packet may end
// after any field.

#include "common/messages/messagetranslation.reader.h"

#include "common/messages/messageobjects.h"

#include "tavokmessages_clientserver.pb.h"

using namespace MessageTranslation;

namespace
{
using MsgClientLogOn_Deprecated_t = Body_t< 24 >;
using MsgClientLogOnWithCredentials_Deprecated_t = Body_t< 112 >;
using MsgClientUserLogOnNew_Deprecated_t = Body_t< 130 >;

constexpr uint32 k_iTicketLength = 20;
constexpr uint32 k_iSecret = 88;

// With their terminators.
constexpr uint32 k_cubAccountName = 64;
constexpr uint32 k_cubSecret = 20;
constexpr uint32 k_cubLongPassword = 81;
constexpr uint32 k_cubEmailOrLanguage = 322;

// If more bytes than this follow the start of the text, the packet is damaged.
constexpr uint32 k_cubFromEmailMax = 321;
constexpr uint32 k_cubFromLanguageMax = 255;

// The minor versions of the protocol that added a field.
constexpr uint16 k_nMinorWithCellID = 18;
constexpr uint16 k_nMinorWithLastSession = 19;
constexpr uint16 k_nMinorWithOSType = 26;

// Converts the fields with which all three bodies begin.
template < class S >
bool BConvertLogon( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientLogon > &msgOut,
	void ( *pfnReadRest )( CDeprecatedMsg &, CMsgClientLogon & ) )
{
	return BConvert< S, k_EMsgClientLogon >( pPacket, msgOut,
		{ U32( 0, "protocol_version" ), U32( 4, "obfustucated_private_ip" ), U32( 8, "public_ip" ),
			U64( 12, "client_supplied_tavok_id" ) },
		pfnReadRest );
}

void ReadAnonUserLogon( CDeprecatedMsg &clientMsg, CMsgClientLogon &body )
{
	clientMsg.CopyFields( body,
		{ Chars( 28, k_cubAccountName, "anon_user_target_account_name" ), Chars( 92, k_cubSecret, "password" ),
			U32( 112, "client_package_version" ), U32( 120, "cell_id" ), U32( 124, "client_os_type" ), U8( 129, "qos_level" ) } );
}

// Reads the ticket, the e-mail address, five unused bytes, the language and the client's version.
void ReadTicketLogon( CDeprecatedMsg &clientMsg, CMsgClientLogon &body )
{
	clientMsg.CopyFields( body, { Blob( k_iTicketLength, "tavok2_auth_ticket" ) } );
	if ( clientMsg.CubLeft() <= 1 )
		return;

	if ( clientMsg.CubLeft() > k_cubFromEmailMax )
		AssertMsg( false, "Bogus user email address length (%d)", clientMsg.CubLeft() );
	else
		body.set_email_address( clientMsg.ReadText( k_cubEmailOrLanguage ).value_or( "" ) );

	clientMsg.ReadIfThere< uint32 >();
	clientMsg.ReadIfThere< uint8 >();
	if ( clientMsg.CubLeft() <= 1 )
		return;

	if ( clientMsg.CubLeft() > k_cubFromLanguageMax )
		AssertMsg( false, "Bogus user language length (%d) in logon packet.", clientMsg.CubLeft() );
	else
		body.set_client_language( clientMsg.ReadText( k_cubEmailOrLanguage ).value_or( "" ) );

	if ( const auto unVersion = clientMsg.ReadIfThere< uint32 >() )
		body.set_client_package_version( *unVersion );
}

// Reads the word before an optional field. If it is 0 or missing, the field is not there.
bool BReadMarker( CDeprecatedMsg &clientMsg )
{
	return clientMsg.ReadIfThere< uint32 >().value_or( 0 ) != 0;
}

void ReadAccountDetails( CDeprecatedMsg &clientMsg, CMsgClientLogon &body )
{
	clientMsg.CopyFields( body, { TextIfWhole( "email_address", k_cubEmailOrLanguage ) } );

	Assert( clientMsg.CubReadRemaining() >= 1 );
	const std::string strLanguage = clientMsg.ReadText( k_cubEmailOrLanguage ).value_or( "" );
	if ( !strLanguage.empty() )
		body.set_client_language( strLanguage );

	if ( const uint32 rtimeCreated = clientMsg.ReadIfThere< uint32 >().value_or( 0 ) )
		body.set_rtime32_account_creation( rtimeCreated );
}

// Parses the record only to find its end.
void ReadMachineID( CDeprecatedMsg &clientMsg, CMsgClientLogon &body )
{
	const uint8 *pubRecord = clientMsg.PubReadPos();
	CMachineIDInfo machineID;
	if ( clientMsg.BReadMessageObject( &machineID ) )
		body.set_machine_id( pubRecord, clientMsg.PubReadPos() - pubRecord );
}

void ReadVersionAndCell( CDeprecatedMsg &clientMsg, CMsgClientLogon &body, uint16 nMinor )
{
	const bool bHasVersion = nMinor < k_nMinorWithCellID || BReadMarker( clientMsg );
	if ( bHasVersion && clientMsg.CubLeft() >= sizeof( uint32 ) )
		body.set_client_package_version( clientMsg.ReadOrZero< uint32 >() );
	if ( nMinor >= k_nMinorWithCellID && clientMsg.CubLeft() >= sizeof( uint32 ) )
		body.set_cell_id( clientMsg.ReadOrZero< uint32 >() );
	if ( nMinor >= k_nMinorWithLastSession && clientMsg.CubLeft() >= sizeof( uint32 ) )
		body.set_last_session_id( clientMsg.ReadOrZero< uint32 >() );
}

// If the password is too long for the fixed body, it is sent here, and the one in the body is empty.
void ReadKeyAndLongPassword( CDeprecatedMsg &clientMsg, CMsgClientLogon &body, uint16 nMinor )
{
	char rgchLoginKey[k_cubSecret] = "";
	Assert( clientMsg.BReadStr( rgchLoginKey, sizeof( rgchLoginKey ) ) );
	if ( rgchLoginKey[0] )
		body.set_login_key( rgchLoginKey );
	explicit_bzero( rgchLoginKey, sizeof( rgchLoginKey ) );

	char rgchBuf[k_cubLongPassword] = "";
	if ( clientMsg.CubLeft() > 0 )
		Assert( clientMsg.BReadStr( rgchBuf, sizeof(rgchBuf) ) );
	if ( !rgchBuf[0] )
		return;

	AssertMsg( body.password().empty(), "Account %s %s invalid double password in logon message, protocol %x, cch1=%llu cch2=%d",
		clientMsg.Hdr().m_tavokId.FormatText(), body.account_name().c_str(), nMinor, uint64( body.password().size() ),
		Q_strlen( rgchBuf ) );
	body.set_password( rgchBuf );
	explicit_bzero( rgchBuf, sizeof( rgchBuf ) );
}

// The message id tells whether the secret in the fixed body is a password or a login key.
void ReadCredentialsLogon( CDeprecatedMsg &clientMsg, CMsgClientLogon &body )
{
	const bool bWithPassword = clientMsg.GetEMsg() == k_EMsgClientLogOnWithCredentials_Deprecated;
	const uint16 nMinor = body.protocol_version();

	clientMsg.CopyFields( body,
		{ Chars( 24, k_cubAccountName, "account_name" ), U32( 108, "qos_level" ),
			Blob( k_iTicketLength, "tavok2_auth_ticket" ) } );
	if ( clientMsg.NumberAt< uint8 >( k_iSecret ) != 0 )
		clientMsg.CopyFields( body, { Chars( k_iSecret, k_cubSecret, bWithPassword ? "password" : "login_key" ) } );

	ReadAccountDetails( clientMsg, body );
	if ( BReadMarker( clientMsg ) )
		ReadMachineID( clientMsg, body );
	ReadVersionAndCell( clientMsg, body, nMinor );
	if ( clientMsg.CubLeft() == 0 )
		return;

	body.set_should_remember_password( clientMsg.ReadOrZero< uint8 >() != 0 );
	if ( bWithPassword )
		ReadKeyAndLongPassword( clientMsg, body, nMinor );
	if ( nMinor >= k_nMinorWithOSType && clientMsg.CubLeft() >= sizeof( uint32 ) )
		body.set_client_os_type( clientMsg.ReadOrZero< uint32 >() );
}
}  // namespace

bool CAM::BConvertDeprecatedLogonMsg( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientLogon > &msgOut )
{
	ZPROF_SCOPE( "CAM::BConvertDeprecatedLogonMsg", ServerMain );
	if ( BBindIfProtoBuf( pPacket, msgOut ) )
		return true;

	msgOut.Body().set_was_converted_deprecated_msg( true );
	switch ( pPacket->GetEMsg() )
	{
	case k_EMsgClientLogOn_Deprecated:
	case k_EMsgClientContentServerLogOn_Deprecated:
		return BConvertLogon< MsgClientLogOn_Deprecated_t >( pPacket, msgOut, ReadTicketLogon );
	case k_EMsgClientAnonLogOn_Deprecated:
		return BConvertLogon< MsgClientLogOn_Deprecated_t >( pPacket, msgOut, NULL );
	case k_EMsgClientLogOnWithCredentials_Deprecated:
	case k_EMsgClientLogOnWithHash_Deprecated:
		return BConvertLogon< MsgClientLogOnWithCredentials_Deprecated_t >( pPacket, msgOut, ReadCredentialsLogon );
	case k_EMsgClientAnonUserLogOn_Deprecated:
		return BConvertLogon< MsgClientUserLogOnNew_Deprecated_t >( pPacket, msgOut, ReadAnonUserLogon );
	default:
		static std::atomic< bool > s_bReported;
		AssertMsg( s_bReported.exchange( true ), "Invalid logon message type (%s) handed to BConvertMsgClientLogonRequest, code bug.",
			PchMsgNameFromEMsg( pPacket->GetEMsg() ) );
		return false;
	}
}
