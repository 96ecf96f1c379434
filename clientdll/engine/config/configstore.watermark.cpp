// Watermarked values. The stored record is made of little-endian words:
//
//	header    whose seed scrambles it: 1 the account's id, 2 the installation's number
//	body      the value's whole words, each XORed with the next word of the keystream
//	tail      the value's last 0 to 3 bytes, unchanged
//	check     the sum of the value's whole words, XORed with the next word of the keystream

#include "clientdll/engine/config/configstore.h"

#include "clientdll/user/base/baseuser.h"
#include "common/settings/deployment.h"
#include "core0/system.h"

#include <algorithm>

namespace
{
constexpr char k_szKeyInstallSeed[] = "Software\\Zorvo\\Tavok\\MTBF";
constexpr uint32 k_unHeaderAccount = 1;
constexpr uint32 k_unHeaderInstall = 2;
constexpr int k_cubWord = sizeof( uint32 );

uint32 ReadWord( const uint8 *pub )
{
	uint32 unWord;
	memcpy( &unWord, pub, k_cubWord );
	return unWord;
}

void WriteWord( uint8 *pub, uint32 unWord )
{
	memcpy( pub, &unWord, k_cubWord );
}

class CKeystream
{
public:
	explicit CKeystream( uint32 unSeed ) : m_unCounter( unSeed ), m_unStep( Q_strtoui64( g_WatermarkStep.GetString(), NULL, 10 ) )
	{
		int cWords = 0;
		for ( std::string_view word : Q_SplitString( g_WatermarkTable.GetString(), ',' ) )
		{
			if ( cWords < k_cTableWords )
				m_rgunTable[cWords++] = Q_strtoui64( word.data(), NULL, 10 );
		}
	}

	uint32 Next()
	{
		m_unAccumulator += m_unStep;
		return m_unAccumulator ^ m_rgunTable[++m_unCounter % k_cTableWords];
	}

	// Scrambles or restores the body and tail of a record.
	void Apply( uint8 *pubData, int cubData )
	{
		for ( int i = 0; i + k_cubWord <= cubData; i += k_cubWord )
			WriteWord( pubData + i, ReadWord( pubData + i ) ^ Next() );
	}

private:
	static constexpr int k_cTableWords = 17;

	uint32 m_unCounter;
	uint32 m_unAccumulator = 0;
	const uint32 m_unStep;
	uint32 m_rgunTable[k_cTableWords] = {};
};

uint32 SumOfWords( const uint8 *pubData, int cubData )
{
	uint32 unSum = 0;
	for ( int i = 0; i + k_cubWord <= cubData; i += k_cubWord )
		unSum += ReadWord( pubData + i );
	return unSum;
}
}  // namespace

// Draws the number if the installation has none. Returns 0 while the install store cannot be used.
uint32 CConfigStore::GetInstallSeed()
{
	CConfigStore &holder = GetHolder( k_EConfigStoreInstall );
	if ( !holder.BEnsureInitialized( k_EConfigStoreInstall ) )
		return 0;
	if ( int32 nStored = holder.GetInt( k_EConfigStoreInstall, k_szKeyInstallSeed, 0 ) )
		return nStored;

	int32 nSeed = WeakRandomInt( 1, INT32_MAX );
	return holder.SetInt( k_EConfigStoreInstall, k_szKeyInstallSeed, nSeed ) ? nSeed : 0;
}

std::optional< uint32 > CConfigStore::GetWatermarkSeed( bool bOfAccount )
{
	if ( !bOfAccount )
	{
		uint32 unSeed = GetInstallSeed();
		return unSeed != 0 ? std::optional( unSeed ) : std::nullopt;
	}
	if ( !m_pUser )
		return std::nullopt;

	uint32 uAccountId = m_pUser->GetTavokID().GetAccountID();
	Assert( uAccountId );
	return uAccountId;
}

bool CConfigStore::SetBinaryWatermarked( EConfigStore eStore, const char *pchKey, const void *pvData, int32 cubData )
{
	if ( !BWithinLimit( cubData, "binary blob", "SetBinaryWatermarked" ) )
		return false;
	bool bOfAccount = eStore != k_EConfigStoreInstall;
	std::optional< uint32 > unSeed = GetWatermarkSeed( bOfAccount );
	if ( !unSeed )
		return false;

	uint8 rgubRecord[k_cchMaxString + k_cubWatermark];
	uint8 *pubBody = rgubRecord + k_cubWord;
	WriteWord( rgubRecord, bOfAccount ? k_unHeaderAccount : k_unHeaderInstall );
	std::copy_n( static_cast< const uint8 * >( pvData ), cubData, pubBody );

	uint32 unSum = SumOfWords( pubBody, cubData );
	CKeystream keystream( *unSeed );
	keystream.Apply( pubBody, cubData );
	WriteWord( pubBody + cubData, unSum ^ keystream.Next() );
	return SetBinary( eStore, pchKey, rgubRecord, cubData + k_cubWatermark );
}

uint32 CConfigStore::GetBinaryWatermarked( EConfigStore eStore, const char *pchKey, void *pvData, int32 cubData )
{
	uint8 rgubRecord[k_cchMaxString + k_cubWatermark];
	uint32 cubRecord = GetBinary( eStore, pchKey, rgubRecord, sizeof( rgubRecord ) );
	if ( cubRecord <= k_cubWatermark || cubRecord > sizeof( rgubRecord ) )
		return 0;

	int cubValue = cubRecord - k_cubWatermark;
	if ( !pvData )
		return cubValue;
	std::optional< uint32 > unSeed = GetWatermarkSeed( ReadWord( rgubRecord ) == k_unHeaderAccount );
	if ( !unSeed || cubValue > cubData )
		return 0;

	// The value is restored in the caller's buffer, so that no copy of a secret stays on this stack.
	uint8 *pubValue = static_cast< uint8 * >( memcpy( pvData, rgubRecord + k_cubWord, cubValue ) );
	CKeystream keystream( *unSeed );
	keystream.Apply( pubValue, cubValue );
	uint32 unCheck = SumOfWords( pubValue, cubValue ) ^ keystream.Next();
	return unCheck == ReadWord( rgubRecord + k_cubWord + cubValue ) ? cubValue : 0;
}
