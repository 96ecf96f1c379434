// How this machine proves that the account has used it before. There are two ways:
//
//  - The sentry file. The service writes it into the base folder, and each logon carries its SHA-1 digest.
//  - One-time passwords (OTP) from a hardware provider (IPT). This client has no such provider, and only pretends to
//    have one for tests.

#include "clientdll/user/base/messagejob.h"
#include "clientdll/user/base/requestjob.h"
#include "clientdll/user/user.internal.h"
#include "common/settings/clientdirectories.h"
#include "core0/pathtools.h"
#include "core1/checksum_crc.h"
#include "core1/checksum_sha1.h"
#include "core1/fileio.h"
#include "corestd/commandline.h"
#include "tavokmessages_clientserver.pb.h"

static CCommandLineParam s_paramPretendIPT( "-pretend_ipt", "Pretend system is IPT capable" );
static CCommandLineParam s_paramPretendNotIPT( "-pretend_not_ipt", "Pretend system is not IPT capable" );
static CCommandLineParam s_paramPretendIPTBad( "-pretend_ipt_bad", "Pretend IPT credential is bad" );

namespace
{
constexpr char k_szKeySentryFile[] = "Software\\Zorvo\\Tavok\\SentryFile";
constexpr char k_szKeyOTPSharedData[] = "OTPData\\SharedData";
constexpr char k_szKeyOTPIdentifier[] = "OTPData\\Identifier";
constexpr char k_szKeyOTPTimeDrift[] = "OTPData\\TimeDrift";
constexpr char k_szKeyOTPType[] = "OTPData\\OTPType";

// The service expects this result in every reply about a file, also after a success.
constexpr EResult k_eResultOfFileReplies = k_EResultInvalidParameter;

enum ELockAccountAction : int32
{
	k_ELockAccountWithSentryFile = 1,
	k_EUnlockAccount = 2,
	k_ELockAccountWithIPT = 8,
};

std::string SHA1Of( const void *pvData, int cubData )
{
	std::string strDigest( k_cubSHA1Hash, '\0' );
	CSHA1 sha;
	sha.Update( static_cast< const uint8 * >( pvData ), cubData );
	sha.Final();
	sha.GetHash( reinterpret_cast< uint8 * >( strDigest.data() ) );
	return strDigest;
}

const char *GetSentryPath( CUser &user )
{
	return user.GetConfigStore().GetString( k_EConfigStoreInstall, k_szKeySentryFile, "" );
}

// Returns "" for a name that could lead out of the base folder.
CUtlString PathOfServiceFile( const std::string &strName )
{
	using namespace std::literals;
	if ( strName.empty() || strName.find_first_of( "/\\\0"sv ) != strName.npos || !BIsRealDirEntry( strName ) )
		return "";

	CUtlString strPath;
	strPath.Format( "%s/%s", GetUserBaseFolder(), strName.c_str() );
	strPath.Replace( "\\", "/" );
	return strPath;
}

template < class TReplyBody >
void DescribeFile( TReplyBody &reply, const CUtlBuffer &bufFile )
{
	reply.set_filesize( bufFile.TellPut() );
	reply.set_sha_file( SHA1Of( bufFile.Base(), bufFile.TellPut() ) );
}

// Returns false if the file would become too large. New bytes that the request does not bring are 0.
bool BApplyUpdate( CUtlBuffer &bufFile, const CMsgClientUpdateMachineAuth &request )
{
	uint64 cubEnd = uint64( request.offset() ) + request.cubtowrite();
	if ( cubEnd >= INT32_MAX || !bufFile.EnsureCapacity( cubEnd ) )
		return false;

	char *pchFile = static_cast< char * >( bufFile.Base() );
	if ( cubEnd > uint64( bufFile.TellPut() ) )
	{
		std::fill( pchFile + bufFile.TellPut(), pchFile + cubEnd, 0 );
		bufFile.SeekPut( CUtlBuffer::SEEK_HEAD, cubEnd );
	}
	request.bytes().copy( pchFile + request.offset(), request.cubtowrite() );
	return true;
}

void UpdateSentryFile( CUser &user, const CMsgClientUpdateMachineAuth &request, CMsgClientUpdateMachineAuthResponse &reply )
{
	CUtlString strPath = PathOfServiceFile( request.filename() );
	if ( strPath.IsEmpty() )
		return;

	CUtlBuffer bufFile;
	if ( !BLoadFileIntoBuffer( strPath, bufFile, false ) )
		bufFile.Clear();
	if ( !BApplyUpdate( bufFile, request ) )
		return;

	// The reply cannot tell of a failed write. The next logon does, by reporting that the file is missing.
	user.GetConfigStore().SetString( k_EConfigStoreInstall, k_szKeySentryFile, strPath );
	(void)( BCreateParentDirectories( strPath ) && BReplaceFile( bufFile, strPath ) );
	reply.set_cubwrote( request.cubtowrite() );
	DescribeFile( reply, bufFile );
}

void SetOTPData( CUser &user, const std::string &strSharedSecret, const std::string &strIdentifier, int32 nTimeDrift )
{
	CConfigStore &store = user.GetConfigStore();
	store.SetBinaryWatermarked( k_EConfigStoreUserLocal, k_szKeyOTPSharedData, strSharedSecret.data(), strSharedSecret.size() );
	store.SetString( k_EConfigStoreUserLocal, k_szKeyOTPIdentifier, strIdentifier.c_str() );
	store.SetInt( k_EConfigStoreUserLocal, k_szKeyOTPTimeDrift, nTimeDrift );
	store.SetInt( k_EConfigStoreUserLocal, k_szKeyOTPType, 1 );
}

void RemoveOTPData( CUser &user )
{
	for ( const char *pchKey : { k_szKeyOTPSharedData, k_szKeyOTPIdentifier, k_szKeyOTPTimeDrift, k_szKeyOTPType } )
		user.GetConfigStore().RemoveKey( k_EConfigStoreUserLocal, pchKey );
}

// The pretended provider derives everything from the account id, so that a test's service can do the same.
struct PretendedCredential_t
{
	explicit PretendedCredential_t( CUser &user ) : m_strIdentifier( std::to_string( user.GetAccountID() ) ) {}
	uint32 GetValue() const
	{
		return CRC32_ProcessSingleBuffer( m_strSharedSecret.data(), m_strSharedSecret.size() ) +
			s_paramPretendIPTBad.BIsPresent();
	}

	const std::string m_strIdentifier;
	const std::string m_strSharedSecret = SHA1Of( m_strIdentifier.data(), m_strIdentifier.size() );
};

void UpdateOTPData( CUser &user, const CMsgClientUpdateMachineAuth &request, CMsgClientUpdateMachineAuthResponse &reply )
{
	SetOTPData( user, request.otp_sharedsecret(), request.otp_identifier(), request.otp_timedrift() );

	char rgchIdentifier[128];
	int32 nType;
	uint32 unValue;
	user.GetOTPInfo( rgchIdentifier, sizeof( rgchIdentifier ), &nType, &unValue );
	reply.set_otp_identifier( rgchIdentifier );
	reply.set_otp_type( nType );
	reply.set_otp_value( unValue );
}

void OnUpdateMachineAuth( CUser &user, CProtoBufMsg< CMsgClientUpdateMachineAuth > &msg )
{
	CProtoBufMsg< CMsgClientUpdateMachineAuthResponse > msgReply( k_EMsgClientUpdateMachineAuthResponse, msg );
	msgReply.Body().set_eresult( k_eResultOfFileReplies );
	if ( msg.Body().has_otp_type() )
		UpdateOTPData( user, msg.Body(), msgReply.Body() );
	else
		UpdateSentryFile( user, msg.Body(), msgReply.Body() );
	BSendReply( user, msg, msgReply );
}

// The service learns size and digest, never the content.
void OnReadMachineAuth( CUser &user, CProtoBufMsg< CMsgClientReadMachineAuth > &msg )
{
	CProtoBufMsg< CMsgClientReadMachineAuthResponse > msgReply( k_EMsgClientReadMachineAuthResponse, msg );
	msgReply.Body().set_eresult( k_eResultOfFileReplies );

	CUtlString strPath = PathOfServiceFile( msg.Body().filename() );
	CUtlBuffer bufFile;
	if ( !strPath.IsEmpty() && BLoadFileIntoBuffer( strPath, bufFile, false ) )
		DescribeFile( msgReply.Body(), bufFile );
	BSendReply( user, msg, msgReply );
}

const CMessageJobType s_readMachineAuth( "CClientJobReadMachineAuth", k_EMsgClientReadMachineAuth, OnReadMachineAuth );
const CMessageJobType s_updateMachineAuth( "CClientJobUpdateMachineAuth", k_EMsgClientUpdateMachineAuth, OnUpdateMachineAuth );

// Asks the service to lock the account to this machine, or to unlock it.
class CClientJobRequestMachineAuth final
	: public CRequestJob< CMsgClientRequestMachineAuth, CMsgClientRequestMachineAuthResponse >
{
public:
	CClientJobRequestMachineAuth( CUser *pUser, ELockAccountAction eAction )
		: CRequestJob( pUser,
			  { "CClientJobRequestMachineAuth", k_EMsgClientRequestMachineAuth, k_EMsgClientRequestMachineAuthResponse,
				  k_EConnectionPriorityHigh } ),
		  m_eAction( eAction )
	{}

private:
	bool BYieldingRunAPIJob() override
	{
		Request().Body().set_lock_account_action( m_eAction );
		if ( m_eAction != k_ELockAccountWithIPT )
			FillSentryFile();
		else if ( !BSetUpOTP() )
			return true;

		Reply_t *pReply = YieldingAsk();
		EResult eResult = pReply ? EResult( pReply->Body().eresult() ) : k_EResultTimeout;
		if ( eResult == k_EResultOK )
			ApplyAction();
		m_pUser->PostCallbackToUI( TwoFactorAuthOptionsResult_t{ eResult } );
		return true;
	}

	void FillSentryFile()
	{
		CMsgClientRequestMachineAuth &body = Request().Body();
		uint8 rgubSHA[k_cubSHA1Hash];
		body.set_filename( Q_UnqualifiedFileName( GetSentryPath( *m_pUser ) ) );
		body.set_eresult_sentryfile( m_pUser->GetSentryFileHash( rgubSHA ) );
		if ( body.eresult_sentryfile() == k_EResultOK )
			body.set_sha_sentryfile( rgubSHA, sizeof( rgubSHA ) );
	}

	bool BSetUpOTP()
	{
		EResult eResult = k_EResultHardwareNotCapableOfIPT;
		if ( s_paramPretendIPT.BIsPresent() )
		{
			PretendedCredential_t credential( *m_pUser );
			SetOTPData( *m_pUser, credential.m_strSharedSecret, credential.m_strIdentifier, 0 );

			int32 nType;
			uint32 unValue;
			eResult = m_pUser->GetOTPInfo( NULL, 0, &nType, &unValue );
			Request().Body().set_otp_identifier( credential.m_strIdentifier );
			Request().Body().set_otp_type( nType );
			Request().Body().set_otp_value( unValue );
		}
		m_pUser->PostCallbackToUI( OTPSetupResult_t{ eResult } );
		return eResult == k_EResultOK;
	}

	void ApplyAction()
	{
		uint32 unFlags = m_pUser->GetAccountFlags();
		if ( m_eAction == k_ELockAccountWithSentryFile || m_eAction == k_ELockAccountWithIPT )
		{
			m_pUser->SetAccountFlags( unFlags | k_EAccountFlagsLogonExtraSecurity );
		}
		else if ( m_eAction == k_EUnlockAccount )
		{
			m_pUser->SetAccountFlags(
				( unFlags & ~k_EAccountFlagsLogonExtraSecurity ) | k_EAccountFlagsLogonExtraSecurityDisabled );
			RemoveOTPData( *m_pUser );
		}
	}

	const ELockAccountAction m_eAction;
};
}  // namespace

EResult CUser::GetSentryFileHash( uint8 *pubSHA )
{
	const char *pchPath = GetSentryPath( *this );
	if ( !*pchPath )
		return k_EResultFail;

	CUtlBuffer bufFile;
	if ( !BLoadFileIntoBuffer( pchPath, bufFile, false ) )
		return k_EResultFileNotFound;
	memcpy( pubSHA, SHA1Of( bufFile.Base(), bufFile.TellPut() ).data(), k_cubSHA1Hash );
	return k_EResultOK;
}

EResult CUser::GetOTPInfo( char *pchIdentifier, int cchIdentifier, int32 *pnType, uint32 *punValue )
{
	bool bKnownAccount = GetAccountID() != 0;
	CUtlString strIdentifier =
		bKnownAccount ? GetConfigStore().GetString( k_EConfigStoreUserLocal, k_szKeyOTPIdentifier, "" ) : "";
	if ( pchIdentifier && cchIdentifier > 0 )
		Q_strncpy( pchIdentifier, strIdentifier, cchIdentifier );
	*pnType = 0;
	*punValue = 0;
	if ( !bKnownAccount )
		return k_EResultOK;

	OTPState_t state;
	if ( !strIdentifier.IsEmpty() )
		state.m_unStateFlags =
			k_EOTPStateDataStored | ( s_paramPretendIPT.BIsPresent() ? k_EOTPStateProviderPresent : k_EOTPStateNoProvider );
	if ( !strIdentifier.IsEmpty() && BAccountCanUseIPT() )
	{
		*pnType = GetConfigStore().GetInt( k_EConfigStoreUserLocal, k_szKeyOTPType, 0 );
		*punValue = PretendedCredential_t( *this ).GetValue();
	}
	PostCallbackToUI( state );
	return state.m_unStateFlags & k_EOTPStateNoProvider ? k_EResultHardwareNotCapableOfIPT : k_EResultOK;
}

bool CUser::BAccountCanUseIPT()
{
	return s_paramPretendIPT.BIsPresent() && !s_paramPretendNotIPT.BIsPresent();
}

bool CUser::BAccountHasIPTConfig()
{
	return *GetConfigStore().GetString( k_EConfigStoreUserLocal, k_szKeyOTPIdentifier, "" ) != '\0';
}

void CUser::ChangeTwoFactorAuthOptions( uint32 unOption )
{
	StartJob( new CClientJobRequestMachineAuth( this, ELockAccountAction( unOption ) ) );
}

void CUser::ChangeTavokGuardOptions( uint32 unProvider, bool bRequireCodeByDefault )
{
	auto *pJob = new CRequestJob< CMsgClientChangeTavokGuardOptions, CMsgClientChangeTavokGuardOptionsResponse >( this,
		{ "CClientJobChangeTavokGuardOptions", k_EMsgClientChangeTavokGuardOptions, k_EMsgClientChangeTavokGuardOptionsResponse,
			k_EConnectionPriorityHigh },
		[this]( CBaseAPIJob &, auto *pReply ) {
			PostCallbackToUI( GuardOptionsResult_t{ pReply ? EResult( pReply->Body().eresult() ) : k_EResultTimeout } );
		} );
	pJob->Request().Body().set_tavokguard_provider( unProvider );
	pJob->Request().Body().set_tavokguard_require_code_default( bRequireCodeByDefault );
	StartJob( pJob );
}
