/*
 * Picks a depot's manifest id for a branch out of an app's section "depots". ResolveBranchManifest
 * looks up the clear and the encrypted id, falls back to the public branch, and turns the text
 * into a number, after decrypting it with the password if there is no clear id.
 * BPasswordFitsBranch tests a password by the same decryption. Apart from the setting for the
 * local content server, nothing is kept between calls.
 */
#include "clientdll/apps/depotinfo.h"

#include "common/crypto/crypto.h"
#include "core1/KeyValues.h"
#include "core1/convar.h"
#include "public/core1/utlstring.h"

#include <algorithm>
#include <charconv>

static ConVar s_LocalContentServer(
	"@LocalContentServer", "", FCVAR_NONE, "Address of the content server for the branch \"local\"" );

static constexpr const char *k_pchPublicBranch = "public";
static constexpr const char *k_pchLocalBranch = "local";

// Leaves *pnValue alone unless the whole string is a decimal number that fits.
template < class T >
static bool BParseNumber( std::string_view text, T *pnValue )
{
	T nValue = 0;
	const auto [pchEnd, eError] = std::from_chars( text.begin(), text.end(), nValue );
	// from_chars stops at the first character that does not belong to the number, so "12a" fails
	// the second test. An empty text, or a number too large for T, fails the first.
	if ( eError != std::errc() || pchEnd != text.end() )
		return false;

	*pnValue = nValue;
	return true;
}

// The string that a depot has for a branch in "manifests" or "encryptedmanifests", or NULL.
static const char *FindBranchValue( const KeyValues *pkvDepot, const char *pchList, const char *pchBranch )
{
	const KeyValues *pkvList = pkvDepot ? pkvDepot->FindKey( pchList ) : NULL;
	KeyValues *pkvBranch = pkvList ? pkvList->FindLiteralKey( pchBranch ) : NULL;
	return pkvBranch ? pkvBranch->GetString() : NULL;
}

static bool BDecryptManifestID( const char *pchHex, const char *pchPassword, GID_t *pgidManifest )
{
	// An envelope around 20 digits has 68 bytes.
	uint8 rgubEnvelope[128];
	char rgchDigits[sizeof( rgubEnvelope )];
	uint32 cubEnvelope = sizeof( rgubEnvelope );
	uint32 cchDigits = sizeof( rgchDigits );
	// A byte takes two hex digits, so at most 256 characters fit into the 128 bytes. pchHex must
	// not be NULL; both callers check that.
	if ( !pchPassword || !*pchPassword || !*pchHex || strlen( pchHex ) > 2 * sizeof( rgubEnvelope ) )
		return false;

	// strnlen keeps the read within cchDigits if the decrypted text has no terminating zero. Text
	// that is not a number counts as a failure, and *pgidManifest then stays as it was.
	return CCrypto::HexDecode( pchHex, rgubEnvelope, &cubEnvelope ) &&
		CCrypto::SymmetricDecryptWithPassword(
			rgubEnvelope, cubEnvelope, reinterpret_cast< uint8 * >( rgchDigits ), &cchDigits, pchPassword ) &&
		BParseNumber( { rgchDigits, strnlen( rgchDigits, cchDigits ) }, pgidManifest );
}

bool BListsDepot( const CUtlVector< DepotInfo_s > &vecDepots, const DepotInfo_s &depot )
{
	return std::ranges::any_of( vecDepots, [&]( const DepotInfo_s &listed ) { return listed.BIsSameContent( depot ); } );
}

bool ResolveBranchManifest( KeyValues *pkvDepots, DepotId_t unDepotID, const char *pchBranch, const char *pchPassword,
	DepotInfo_s *pDepot, bool *pbNotInBranch )
{
	bool bLocal = pchBranch && Q_stricmp( pchBranch, k_pchLocalBranch ) == 0;
	// "local" counts as a branch only while a content server is set. Otherwise the public branch
	// is used, and *pbNotInBranch then tells about that one.
	if ( !pchBranch || !*pchBranch || ( bLocal && !*GetLocalContentServer() ) )
	{
		pchBranch = k_pchPublicBranch;
		bLocal = false;
	}

	const KeyValues *pkvDepot = FindDepotKey( pkvDepots, unDepotID );
	const char *pchClear = FindBranchValue( pkvDepot, "manifests", pchBranch );
	const char *pchEncrypted = FindBranchValue( pkvDepot, "encryptedmanifests", pchBranch );
	const bool bInBranch = pchClear || pchEncrypted;
	if ( pbNotInBranch )
		*pbNotInBranch = !bInBranch;

	*pDepot = { unDepotID, k_GIDNil, pkvDepot ? pkvDepot->GetUint64( "maxsize" ) : 0, bLocal && bInBranch };
	// If a depot lists only "public" with "123", a request for "beta" gives 123 and sets
	// *pbNotInBranch. m_bLocal is already false in this case, even for "local", because the
	// manifest is the public one.
	if ( !bInBranch )
		pchClear = FindBranchValue( pkvDepot, "manifests", k_pchPublicBranch );
	if ( pchClear )
		return BParseNumber( pchClear, &pDepot->m_gidManifest );
	// With neither a clear nor an encrypted id the depot simply has no manifest: that is a success
	// with k_GIDNil.
	return !pchEncrypted || BDecryptManifestID( pchEncrypted, pchPassword, &pDepot->m_gidManifest );
}

bool BPasswordFitsBranch( KeyValues *pkvDepots, const char *pchBranch, const char *pchPassword )
{
	for ( KeyValues *pkvDepot = pkvDepots ? pkvDepots->GetFirstSectionKey() : NULL; pkvDepot;
		  pkvDepot = pkvDepot->GetNextSectionKey() )
	{
		const char *pchEncrypted = FindBranchValue( pkvDepot, "encryptedmanifests", pchBranch );
		if ( GID_t gidManifest; pchEncrypted && BDecryptManifestID( pchEncrypted, pchPassword, &gidManifest ) )
			return true;
	}
	return false;
}

DepotId_t GetDepotIDOfKey( const KeyValues &kvDepot )
{
	DepotId_t unDepotID = k_uDepotIdInvalid;
	// A name that is not a number leaves the invalid id in place, so the result needs no check.
	BParseNumber( kvDepot.GetName(), &unDepotID );
	return unDepotID;
}

KeyValues *FindDepotKey( const KeyValues *pkvDepots, DepotId_t unDepotID )
{
	return pkvDepots ? pkvDepots->FindKey( CFormatBuffer< 16 >( "%u", unDepotID ).Get() ) : NULL;
}

const char *GetLocalContentServer()
{
	return s_LocalContentServer.GetString();
}
