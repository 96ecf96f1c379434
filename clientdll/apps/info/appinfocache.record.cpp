// CAppData: one app's info.

#include "clientdll/apps/info/appinfocache.h"

#include "common/log/enum_names.h"
#include "core1/utlbuffer.h"
#include "core1/validate.h"

bool CAppData::BIsCurrent() const
{
	// Public info with a missing token is worth another request, since a token could bring the
	// rest. Once the token is denied the record counts as settled, or it would be asked for
	// without end.
	const bool bCanGetMore =
		BHasFlag( k_EAppDataFlagPublicOnly ) && BHasFlag( k_EAppDataFlagMissingToken ) && !BHasFlag( k_EAppDataFlagTokenDenied );
	// A new record has 0 in both numbers, so the comparison alone would call it current. The
	// second test keeps it out of date until info arrives or the service says that it does not
	// know the app.
	return m_unChangeNumber >= m_unWantedChangeNumber && ( m_unChangeNumber != 0 || BIsUnknownToService() ) && !bCanGetMore;
}

KeyValues *CAppData::GetSection( EAppInfoSection eSection ) const
{
	if ( !BIsSection( eSection ) )
		return NULL;

	const Section_t &section = m_rgSections[eSection];
	return section.m_pkvOverridden ? section.m_pkvOverridden.get() : section.m_pkv.get();
}

const char *CAppData::FindValue( EAppInfoSection eSection, const char *pchPath ) const
{
	const KeyValues *pkvSection = GetSection( eSection );
	KeyValues *pkvValue = pkvSection ? pkvSection->FindKey( pchPath ) : NULL;
	// A path that leads to a subtree counts as having no value, so callers get NULL for it just as
	// for a missing key.
	return pkvValue && !pkvValue->BIsSection() ? pkvValue->GetString() : NULL;
}

const char *CAppData::GetString( EAppInfoSection eSection, const char *pchPath ) const
{
	const char *pchValue = FindValue( eSection, pchPath );
	return pchValue ? pchValue : "";
}

AppId_t CAppData::GetParentAppID() const
{
	return AppId_t( Q_strtoui64( GetString( k_EAppInfoSectionCommon, "parent" ), NULL, 10 ) );
}

EAppReleaseState CAppData::GetReleaseState() const
{
	return EAppReleaseStateFromName( GetString( k_EAppInfoSectionCommon, "releasestate" ) );
}

bool CAppData::BGetSectionCRC( int iSection, uint32 *punCRC ) const
{
	// Looks at the service's own tree, so a section that exists only through overrides has no
	// checksum to report.
	if ( !BIsSection( iSection ) || !m_rgSections[iSection].m_pkv )
		return false;

	*punCRC = m_rgSections[iSection].m_unCRC;
	return true;
}

void CAppData::SetFlag( EAppDataFlags eFlag, bool bSet )
{
	m_unFlags = bSet ? m_unFlags | eFlag : m_unFlags & ~eFlag;
}

void CAppData::SetUnknownToService()
{
	SetFlag( k_EAppDataFlagUnknown, true );
	// With the missing-token flag off and the wanted number at 0, BIsCurrent holds for whatever is
	// kept, even nothing. Info that was already held stays readable.
	SetAccess( false, BHasFlag( k_EAppDataFlagPublicOnly ) );
	m_unWantedChangeNumber = 0;
}

void CAppData::SetAccessToken( uint64 ulToken, bool bDenied )
{
	m_ulAccessToken = ulToken;
	SetFlag( k_EAppDataFlagTokenDenied, bDenied );
}

void CAppData::SetAccess( bool bMissingToken, bool bPublicOnly )
{
	SetFlag( k_EAppDataFlagMissingToken, bMissingToken );
	SetFlag( k_EAppDataFlagPublicOnly, bPublicOnly );
}

// Suppose the record holds change 120. An answer of 120 with another digest makes 121 the wanted
// number, and an answer of 130 makes it 130. Either way BIsCurrent turns false while the old info
// stays in use.
bool CAppData::BConfirm( uint32 unChangeNumber, const CSHA &sha )
{
	SetFlag( k_EAppDataFlagUnknown, false );
	// A default digest means that none is known, as after BUpdateSections, so two of them must not
	// count as a match.
	if ( m_unChangeNumber != 0 && sha == m_SHA && sha != CSHA() )
	{
		m_unChangeNumber = m_unWantedChangeNumber = unChangeNumber;
		return true;
	}

	// The info can differ under the same change number, when the user's access has changed.
	m_unWantedChangeNumber = std::max( unChangeNumber, m_unChangeNumber + 1 );
	return false;
}

void CAppData::SetSection( int iSection, std::unique_ptr< KeyValues > pkv )
{
	// The checksum has to be taken before the move below, which leaves pkv empty.
	m_rgSections[iSection].m_unCRC = pkv ? pkv->ComputeCRC32() : 0;
	m_rgSections[iSection].m_pkv = std::move( pkv );
}

// Both ways of replacing info end here, after the new trees are in place, because ApplyOverrides
// builds its copies from them.
void CAppData::OnInfoReplaced( uint32 unChangeNumber, const CSHA &sha )
{
	m_unChangeNumber = m_unWantedChangeNumber = unChangeNumber;
	m_SHA = sha;
	SetFlag( k_EAppDataFlagUnknown, false );
	ApplyOverrides();
}

bool CAppData::BReplaceFromText( std::string_view text, uint32 unChangeNumber, const CSHA &sha )
{
	KeyValues kvInfo( "" );
	// The view need not end in a null character, so the parser gets a terminated copy. This check
	// and the next come before any section is touched, which is why a refused text leaves the
	// record as it was.
	if ( !kvInfo.LoadFromBuffer( "appinfo", std::string( text ).c_str() ) || Q_stricmp( kvInfo.GetName(), "appinfo" ) != 0 )
		return false;
	if ( AppId_t( kvInfo.GetUint64( "appid" ) ) != m_nAppID || unChangeNumber == 0 ||
		uint32( kvInfo.GetUint64( "change_number" ) ) != unChangeNumber )
		return false;

	// Sections that the new text lacks must disappear, so all are emptied first, together with
	// their overridden copies.
	for ( Section_t &section : m_rgSections )
		section = {};
	for ( KeyValues *pkv = kvInfo.GetFirstSectionKey(), *pkvNext; pkv; pkv = pkvNext )
	{
		// The next key is read before RemoveSubKey unlinks this one from its siblings.
		pkvNext = pkv->GetNextSectionKey();
		if ( const EAppInfoSection eSection = EAppInfoSectionFromName( pkv->GetName() ); BIsSection( eSection ) )
		{
			// The subtree is detached before the section takes ownership. Otherwise kvInfo would
			// delete it as well at the end of the method.
			kvInfo.RemoveSubKey( pkv );
			SetSection( eSection, std::unique_ptr< KeyValues >( pkv ) );
		}
	}
	OnInfoReplaced( unChangeNumber, sha );
	return true;
}

bool CAppData::BUpdateSections( const CUtlVector< SectionBytes_t > &vecSections, uint32 unChangeNumber )
{
	if ( unChangeNumber == 0 )
		return false;

	// Everything is parsed into this array first, so a damaged section can end the method before
	// the record has changed.
	std::unique_ptr< KeyValues > rgpkvNew[k_iLastSection + 1];
	for ( const auto &[iSection, bytes] : vecSections )
	{
		if ( !BIsSection( iSection ) )
			continue;

		CUtlBuffer buf( bytes.data(), bytes.size(), CUtlBuffer::READ_ONLY );
		rgpkvNew[iSection] = std::make_unique< KeyValues >( "" );
		if ( !rgpkvNew[iSection]->ReadAsBinary( buf ) )
			return false;
	}

	// An entry that is still empty was not sent, and the section held for it stays.
	for ( int iSection = k_iFirstSection; iSection <= k_iLastSection; iSection++ )
	{
		if ( rgpkvNew[iSection] )
			SetSection( iSection, std::move( rgpkvNew[iSection] ) );
	}
	SetAccess( false, false );  // this protocol has neither tokens nor digests
	// No digest is stored, so a later BConfirm fails for this record and its info is fetched in
	// full.
	OnInfoReplaced( unChangeNumber, CSHA() );
	return true;
}

void CAppData::SetOverrides( const KeyValues *pkvOverrides )
{
	if ( !pkvOverrides && !m_pkvOverrides )
		return;

	m_pkvOverrides.reset( pkvOverrides ? pkvOverrides->MakeCopy() : NULL );
	SetFlag( k_EAppDataFlagOverridden, pkvOverrides != NULL );
	// ApplyOverrides rebuilds only the sections that the overrides name, and none without
	// overrides. Copies made from the previous overrides would survive if they were not dropped
	// here.
	for ( Section_t &section : m_rgSections )
		section.m_pkvOverridden.reset();
	ApplyOverrides();
}

void CAppData::ApplyOverrides()
{
	if ( !m_pkvOverrides )
		return;

	for ( const KeyValues *pkv = m_pkvOverrides->GetFirstSectionKey(); pkv; pkv = pkv->GetNextSectionKey() )
	{
		const EAppInfoSection eSection = EAppInfoSectionFromName( pkv->GetName() );
		if ( !BIsSection( eSection ) )
			continue;

		Section_t &section = m_rgSections[eSection];
		// A section that the service did not send starts as an empty tree, so overrides can add
		// whole sections. Starting from a fresh copy also removes what an earlier merge left.
		section.m_pkvOverridden.reset( section.m_pkv ? section.m_pkv->MakeCopy() : new KeyValues( pkv->GetName() ) );
		section.m_pkvOverridden->MergeFrom( pkv );
	}
}

bool CAppData::BReadFromCache( CUtlBuffer &buf )
{
	m_unFlags = buf.GetUnsignedInt() & ~k_EAppDataFlagOverridden;  // only the override file of this run decides that
	m_unChangeNumber = buf.GetUnsignedInt();
	m_unWantedChangeNumber = buf.GetUnsignedInt();
	m_ulAccessToken = buf.GetUint64();
	buf.Get( &m_SHA, sizeof( m_SHA ) );

	// Section id 0 ends the list, as WriteToCache writes it.
	while ( const uint32 iSection = buf.GetUnsignedInt() )
	{
		if ( !BIsSection( iSection ) )
			return false;

		Section_t &section = m_rgSections[iSection];
		section.m_unCRC = buf.GetUnsignedInt();
		section.m_pkv = std::make_unique< KeyValues >( 0 );
		if ( !section.m_pkv->ReadAsBinary( buf ) )
			return false;
	}
	// Refuses a record that ended early or that has bytes left after its end mark.
	return buf.IsValid() && buf.GetBytesRemaining() == 0;
}

// The order of the fields must match BReadFromCache. The wanted number is saved too, so a record
// known to be out of date is still so after a restart.
void CAppData::WriteToCache( CUtlBuffer &buf ) const
{
	buf.PutUnsignedInt( m_unFlags );
	buf.PutUnsignedInt( m_unChangeNumber );
	buf.PutUnsignedInt( m_unWantedChangeNumber );
	buf.PutUint64( m_ulAccessToken );
	buf.Put( &m_SHA, sizeof( m_SHA ) );

	for ( int iSection = k_iFirstSection; iSection <= k_iLastSection; iSection++ )
	{
		const Section_t &section = m_rgSections[iSection];
		if ( !section.m_pkv )
			continue;

		buf.PutUnsignedInt( iSection );
		buf.PutUnsignedInt( section.m_unCRC );
		section.m_pkv->WriteAsBinary( buf, false, false, true );
	}
	buf.PutUnsignedInt( 0 );
}

void CAppData::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CAppData", this, pchName );
	ValidateOwned( m_pkvOverrides );
	for ( const Section_t &section : m_rgSections )
		ValidateOwned( section.m_pkv, section.m_pkvOverridden );
}
