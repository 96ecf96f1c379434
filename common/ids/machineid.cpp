#include "common/ids/machineid.h"

#include "common/crypto/crypto.h"
#include "common/messages/messageobjects.h"
#include "core0/threadtools.h"
#include "core1/pathmatch.h"
#include "core1/utlstring.h"

#include <climits>
#include <mutex>
#include <span>

namespace
{
constexpr uint32 k_cInterfacesMax = 10;
constexpr size_t k_cchUUID = 36;
constexpr int k_cubMachineID = 256;

// Reads the beginning of a file as a terminated text. -1, and the text is as it was, when the file does not open.
int CchReadText( const char *pchRoot, const char *pchPath, std::span< char > text )
{
	FILE *pFile = PathMatchFopen( CFormatBuffer< PATH_MAX >( "%s%s", pchRoot, pchPath ), "re" );
	if ( !pFile )
		return -1;

	const size_t cchRead = fread( text.data(), 1, text.size() - 1, pFile );
	fclose( pFile );
	text[cchRead] = '\0';
	return cchRead;
}

bool BSetDigest( CMachineIDInfo *pMachineID, void ( CMachineIDInfo::*pfnSet )( const char * ), const void *pvData, int cubData )
{
	uint8 rgubDigest[k_cubSHA1Hash];
	if ( !CCrypto::GenerateSHA1Digest( static_cast< const uint8 * >( pvData ), cubData, rgubDigest ) )
		return false;

	char rgchDigest[2 * k_cubSHA1Hash + 1];
	Q_binarytohex( rgubDigest, sizeof( rgubDigest ), rgchDigest, sizeof( rgchDigest ) );
	( pMachineID->*pfnSet )( rgchDigest );
	return true;
}

// "00:1a:2b:3c:4d:5e\n" as a number.
bool BParseMACAddress( const char *pchText, uint64 *pulAddress )
{
	*pulAddress = 0;
	for ( ; *pchText == ':' || Q_HexDigitValue( *pchText ) >= 0; pchText++ )
	{
		if ( *pchText != ':' )
			*pulAddress = *pulAddress << 4 | Q_HexDigitValue( *pchText );
	}
	return *pchText == '\n';
}

// Interfaces are numbered without gaps, so the first that is missing ends the scan.
bool BReadAllMACAddresses( MACAddressPair_t *pPair, const char *pchRoot )
{
	for ( uint32 iInterface = 0; iInterface < k_cInterfacesMax; iInterface++ )
	{
		const EReadMACResult eResult = ReadEthernetMACAddress( iInterface, pPair, pchRoot );
		if ( eResult != k_EReadMACOK )
			return eResult == k_EReadMACNoInterface && iInterface > 0;
	}
	return true;
}
}  // namespace

EReadMACResult ReadEthernetMACAddress( uint32 iInterface, MACAddressPair_t *pPair, const char *pchRoot )
{
	char rgchAddress[50];
	const int cchAddress = CchReadText( pchRoot, CFormatBuffer< 64 >( "/sys/class/net/eth%u/address", iInterface ), rgchAddress );
	if ( cchAddress < 0 )
		return k_EReadMACNoInterface;

	uint64 ulAddress;
	if ( cchAddress < 2 || !BParseMACAddress( rgchAddress, &ulAddress ) )
		return k_EReadMACMalformed;

	if ( ulAddress > pPair->m_ulLargest )
		pPair->m_ulSecond = std::exchange( pPair->m_ulLargest, ulAddress );
	else if ( ulAddress < pPair->m_ulLargest && ulAddress > pPair->m_ulSecond )
		pPair->m_ulSecond = ulAddress;
	return k_EReadMACOK;
}

const char *GetRootUUIDFromKernelCommandLine( const char *pchRoot )
{
	static char s_rgchCommandLine[200];
	if ( CchReadText( pchRoot, "/proc/cmdline", s_rgchCommandLine ) < 0 )
		return NULL;

	constexpr std::string_view k_option = "root=UUID=";
	char *pchOption = strstr( s_rgchCommandLine, k_option.data() );
	if ( !pchOption )
		return NULL;

	// A line feed does not end it: a machine whose last option this is has always been known without its UUID.
	char *pchUUID = pchOption + k_option.size();
	if ( strspn( pchUUID, "0123456789abcdefABCDEF-" ) != k_cchUUID ||
		( pchUUID[k_cchUUID] != ' ' && pchUUID[k_cchUUID] != '\0' ) )
		return NULL;

	pchUUID[k_cchUUID] = '\0';
	return pchUUID;
}

bool GetMachineID( char *pchOut, int cchOut, const char *pchRoot )
{
	// Kept, so that the identity does not change when the file fails to open later on.
	static char s_rgchMachineID[k_cubMachineID];
	static constinit CThreadMutex s_mutex;
	std::lock_guard lock( s_mutex );

	CchReadText( pchRoot, "/var/lib/dbus/machine-id", s_rgchMachineID );
	Q_strncpy( pchOut, s_rgchMachineID, cchOut );
	return cchOut > 0 && *pchOut;
}

bool BGetMachineID( CMachineIDInfo *pMachineID, const char *pchRoot )
{
	char rgchMachineID[k_cubMachineID];
	GetMachineID( rgchMachineID, sizeof( rgchMachineID ), pchRoot );
	if ( !BSetDigest( pMachineID, &CMachineIDInfo::SetBB3, rgchMachineID, strlen( rgchMachineID ) ) )
		return false;

	MACAddressPair_t addresses;
	if ( !BReadAllMACAddresses( &addresses, pchRoot ) )
		return false;
	BSetDigest( pMachineID, &CMachineIDInfo::SetFF2, &addresses, sizeof( addresses ) );

	if ( const char *pchUUID = GetRootUUIDFromKernelCommandLine( pchRoot ) )
		BSetDigest( pMachineID, &CMachineIDInfo::Set3B3, pchUUID, k_cchUUID );
	return true;
}
