#include "common/ids/machineid.h"

#include "common/messages/messageobjects.h"
#include "core0/threadtools.h"
#include "core1/checksum_sha1.h"
#include "core1/pathmatch.h"
#include "public/core1/utlstring.h"

#include <climits>
#include <mutex>
#include <span>

namespace
{
constexpr uint32 k_cInterfacesMax = 10;
constexpr size_t k_cchUUID = 36;
constexpr int k_cubMachineID = 256;

// Reads as much of a file as fits, adds a terminator, and returns the length. If the file cannot be opened, returns -1 and does
// not change the text.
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

void SetDigest( CMachineIDInfo *pMachineID, void ( CMachineIDInfo::*pfnSet )( const char * ), const void *pvData, int cubData )
{
	// Not CCrypto::GenerateSHA1Digest: it asserts for an empty text, which is normal on a server without a machine-id file.
	uint8 rgubDigest[k_cubSHA1Hash];
	CSHA1 sha1;
	sha1.Update( static_cast< const uint8 * >( pvData ), cubData );
	sha1.Final();
	sha1.GetHash( rgubDigest );

	char rgchDigest[2 * k_cubSHA1Hash + 1];
	Q_binarytohex( rgubDigest, sizeof( rgubDigest ), rgchDigest, sizeof( rgchDigest ) );
	( pMachineID->*pfnSet )( rgchDigest );
}

// Converts "00:1a:2b:3c:4d:5e\n" to a number.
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

// Stops at the first interface that does not exist.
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

	// A newline after the UUID is not accepted. If this were changed, the service would no longer recognise machines whose kernel
	// command line ends with this option.
	char *pchUUID = pchOption + k_option.size();
	if ( strspn( pchUUID, "0123456789abcdefABCDEF-" ) != k_cchUUID ||
		( pchUUID[k_cchUUID] != ' ' && pchUUID[k_cchUUID] != '\0' ) )
		return NULL;

	pchUUID[k_cchUUID] = '\0';
	return pchUUID;
}

bool GetMachineID( char *pchOut, int cchOut, const char *pchRoot )
{
	// Static, so that the identity does not change if the file cannot be opened later.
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
	SetDigest( pMachineID, &CMachineIDInfo::SetBB3, rgchMachineID, strlen( rgchMachineID ) );

	MACAddressPair_t addresses;
	if ( !BReadAllMACAddresses( &addresses, pchRoot ) )
		return false;
	SetDigest( pMachineID, &CMachineIDInfo::SetFF2, &addresses, sizeof( addresses ) );

	if ( const char *pchUUID = GetRootUUIDFromKernelCommandLine( pchRoot ) )
		SetDigest( pMachineID, &CMachineIDInfo::Set3B3, pchUUID, k_cchUUID );
	return true;
}
