/*
 * Keeps screenshot records in memory, one sorted list for each game, and converts them to and from
 * KeyValues text. Reading parses the whole text into a tree, restores the spelling of values that
 * the parser took for numbers, and only then inserts records and shortcut names. Writing builds a
 * tree from the two maps and prints it. Find, BRemove and Insert all depend on the lists being
 * sorted by the full cloud name, so a record's m_strFilename must not be changed while it is in a
 * list.
 */
#include "clientdll/screenshots/screenshotindex.h"

#include "core0/pathtools.h"
#include "core1/KeyValues.h"
#include "core1/KeyValues.parser.h"
#include "core1/utlbuffer.h"
#include "core1/validate.h"

#include <algorithm>

namespace
{
constexpr char k_szRoot[] = "screenshots";
constexpr char k_szShortcutNames[] = "shortcutnames";

// Appends children with numbers for names to an empty section. CreateKey alone would walk all earlier children each time.
class CNumberedKeys
{
public:
	// The section must outlive this object, which keeps only the pointer, and nobody else may add
	// children to it in the meantime.
	explicit CNumberedKeys( KeyValues *pkvSection ) : m_pkvSection( pkvSection ) {}

	KeyValues *Append( uint64 ulNumber )
	{
		// The largest uint64 has 20 digits, so 24 characters hold every number and its terminator.
		const CFormatBuffer< 24 > name( "%llu", ulNumber );
		// The first child is made through the section, and each later one as a peer of the child
		// before it, which keeps the cost of an append constant.
		return m_pkvLast = m_pkvLast ? m_pkvLast->CreatePeerKey( name ) : m_pkvSection->CreateKey( name );
	}
	KeyValues *AppendNext() { return Append( m_ulNext++ ); }

private:
	KeyValues *const m_pkvSection;
	KeyValues *m_pkvLast = NULL;
	uint64 m_ulNext = 0;
};

// The KeyValues reader stores a value such as "+5" or "-0" as an int, which would change a caption. This walks a tree along the
// text that it was read from, and turns such values back into strings.
class CSpellingRestorer
{
public:
	explicit CSpellingRestorer( std::string_view text )
		: m_buf( text.data(), text.size(), CUtlBuffer::TEXT_BUFFER | CUtlBuffer::READ_ONLY )
	{}

	// Consumes exactly the tokens that belong to the node, so that the text and the tree stay in
	// step: a name and a value, or a name, "{", the children and "}". The children must therefore
	// be visited in the order of the text.
	void Restore( KeyValues &node )
	{
		NextToken();                         // the name
		const char *pchValue = NextToken();  // for a section, "{"
		if ( node.BIsSection() )
		{
			for ( KeyValues *pkvChild = node.GetFirstSubKey(); pkvChild; pkvChild = pkvChild->GetNextKey() )
				Restore( *pkvChild );
			NextToken();  // "}"
		}
		else if ( node.GetDataType() == KeyValues::TYPE_INT && BIsOtherSpelling( pchValue, node.GetInt() ) )
		{
			// For a caption "+5" the tree holds the int 5. The text differs from the "5" that the
			// int would print, so the node becomes the string "+5". A plain "5" is left alone.
			node.SetString( pchValue );
		}
	}

private:
	// The number is compared as well, because a condition in a hand-edited file puts the text and the tree out of step.
	static bool BIsOtherSpelling( const char *pchText, int nValue )
	{
		EConversionStatus eStatus;
		// The longest int, "-2147483648", has 11 characters and just fits into the 12 with its
		// terminator.
		return GetIntFromString( pchText, 0, &eStatus ) == nValue && eStatus == k_EConversionOK &&
			strcmp( pchText, CFormatBuffer< 12 >( "%d", nValue ) ) != 0;
	}

	const char *NextToken()
	{
		bool bQuoted, bCondition;
		const char *pchToken = ReadToken( m_buf, bQuoted, true, m_parser, bCondition );
		// The end of the text gives "" and not NULL, because callers hand the result on to string
		// functions.
		return pchToken ? pchToken : "";
	}

	CUtlBuffer m_buf;
	CKeyValuesTextParser m_parser{ false };
};

void WriteScreenshotRecord( const ScreenshotUploadData_t &screenshot, KeyValues &kv )
{
	// Optional texts are left out when empty, and ReadScreenshotRecord gets an empty string for a
	// missing key.
	auto SetUnlessEmpty = [&kv]( const char *pchKey, const CUtlString &str ) {
		if ( !str.IsEmpty() )
			kv.SetString( pchKey, str );
	};
	kv.SetString( "filename", screenshot.m_strFilename.Get() );
	kv.SetString( "thumbnail", screenshot.m_strThumbname.Get() );
	kv.SetInt( "imported", screenshot.m_bImported );
	SetUnlessEmpty( "externalfilename", screenshot.m_strExternalFilename );
	SetUnlessEmpty( "externalthumbname", screenshot.m_strExternalThumbname );
	SetUnlessEmpty( "location", screenshot.m_strLocation );
	if ( !screenshot.m_vecTaggedUsers.IsEmpty() )
	{
		// The tags are named "0", "1", "2" and so on. The reader ignores these names and keeps
		// only the values and their order.
		CNumberedKeys tags( kv.CreateKey( "taggedusers" ) );
		for ( const CTavokID &tavokID : screenshot.m_vecTaggedUsers )
			tags.AppendNext()->SetUint64( tavokID.ToUint64() );
	}
	if ( screenshot.m_bSpoiler )
		kv.SetInt( "spoiler", 1 );
	kv.SetInt( "width", screenshot.m_nWidth );
	kv.SetInt( "height", screenshot.m_nHeight );
	kv.SetUint64( "gameid", screenshot.m_gameID.ToUint64() );
	kv.SetInt( "creation", screenshot.m_rtimeCreated );
	kv.SetString( "caption", screenshot.m_strCaption );
	kv.SetInt( "permissions", screenshot.m_nPermissions );
	kv.SetUint64( "hscreenshot", screenshot.m_hUploadedScreenshot );
}

ScreenshotUploadData_t ReadScreenshotRecord( KeyValues &kv )
{
	ScreenshotUploadData_t screenshot;
	screenshot.m_strFilename = kv.GetString( "filename" );
	screenshot.m_strThumbname = kv.GetString( "thumbnail" );
	screenshot.m_strExternalFilename = kv.GetString( "externalfilename" );
	screenshot.m_strExternalThumbname = kv.GetString( "externalthumbname" );
	// A record without the "imported" key is judged by its external file: with none, the picture
	// can only be the library's own, so it counts as imported. The external name must be read
	// before this line.
	screenshot.m_bImported = kv.GetBool( "imported", screenshot.m_strExternalFilename.IsEmpty() );
	screenshot.m_nWidth = kv.GetInt( "width" );
	screenshot.m_nHeight = kv.GetInt( "height" );
	screenshot.m_gameID = CGameID( kv.GetUint64( "gameid" ) );
	screenshot.m_rtimeCreated = kv.GetInt( "creation" );
	screenshot.m_strCaption = kv.GetString( "caption" );
	screenshot.m_nPermissions = kv.GetInt( "permissions", ScreenshotUploadData_t::k_nDefaultPermissions );
	screenshot.m_hUploadedScreenshot = kv.GetUint64( "hscreenshot", k_hUploadedScreenshotInvalid );
	screenshot.m_strLocation = kv.GetString( "location" );
	screenshot.m_bSpoiler = kv.GetBool( "spoiler" );

	const KeyValues *pkvTags = kv.FindKey( "taggedusers" );
	// A record without tags has no such section, hence the check for NULL.
	for ( KeyValues *pkvTag = pkvTags ? pkvTags->GetFirstValueKey() : NULL; pkvTag; pkvTag = pkvTag->GetNextValueKey() )
		screenshot.m_vecTaggedUsers.AddToTail( CTavokID( pkvTag->GetUint64() ) );
	return screenshot;
}
}  // namespace

CUtlString ScreenshotCloudName( CGameID gameID, const char *pchFile, bool bThumbnail )
{
	CUtlString strName;
	strName.Format( "%llu/screenshots/%s%s", gameID.ToUint64(), bThumbnail ? "thumbnails/" : "", pchFile );
	return strName;
}

const char *ScreenshotUploadData_t::GetFileName() const
{
	return Q_UnqualifiedFileName( m_strFilename.Get() );
}

DEFINE_VALIDATE( ScreenshotUploadData_t, m_strFilename, m_strThumbname, m_strExternalFilename, m_strExternalThumbname,
	m_strCaption, m_strLocation, m_vecTaggedUsers )

const ScreenshotList_t *CScreenshotIndex::GetListOfGame( int iGame ) const
{
	// The index can be used as a position because no game is ever removed from the map. A position
	// out of range gives NULL.
	return iGame >= 0 && iGame < GetGameCount() ? &m_mapLocalScreenshots.Element( iGame ) : NULL;
}

const ScreenshotList_t *CScreenshotIndex::GetLocalScreenshotsForGame( CGameID gameID ) const
{
	return m_mapLocalScreenshots.FindElement( gameID );
}

ScreenshotUploadData_t *CScreenshotIndex::Find( CGameID gameID, const char *pchFile )
{
	ScreenshotList_t *pList = m_mapLocalScreenshots.FindElement( gameID );
	// An empty file name is what an unknown handle turns into, and it would otherwise name the
	// game's folder.
	if ( !pList || !*pchFile )
		return NULL;

	// Records store the full cloud name, so the bare file name is expanded before the binary
	// search.
	const CRemoteStorageFilename name( ScreenshotCloudName( gameID, pchFile, false ) );
	ScreenshotUploadData_t *pFound = std::ranges::lower_bound( *pList, name, {}, &ScreenshotUploadData_t::m_strFilename );
	// The search returns the first record that is not less than the name, which may be a different
	// one or the end of the list. If several have the same name, the first is found.
	return pFound != pList->end() && pFound->m_strFilename == name ? pFound : NULL;
}

bool CScreenshotIndex::BRemove( CGameID gameID, const char *pchFile )
{
	const ScreenshotUploadData_t *pScreenshot = Find( gameID, pchFile );
	if ( !pScreenshot )
		return false;

	ScreenshotList_t &list = *m_mapLocalScreenshots.FindElement( gameID );
	// Of several records with the same name, only the first goes. The list stays in the map even
	// if it is now empty.
	list.Remove( pScreenshot - list.Base() );
	return true;
}

void CScreenshotIndex::Insert( ScreenshotUploadData_t screenshot )
{
	ScreenshotList_t &list = m_mapLocalScreenshots.FindOrInsert( screenshot.m_gameID );
	// In a list a, b, b, d, a further b gets position 3, behind its equals and before d. The order
	// that Find needs is kept.
	const auto *pNext = std::ranges::upper_bound( list, screenshot.m_strFilename, {}, &ScreenshotUploadData_t::m_strFilename );
	list.InsertBefore( pNext - list.Base(), std::move( screenshot ) );
}

const char *CScreenshotIndex::GetDisplayName( CGameID gameID ) const
{
	const CUtlString *pstrName = m_mapShortcutDisplayNames.FindElement( gameID );
	return pstrName ? pstrName->Get() : "";
}

void CScreenshotIndex::SetDisplayName( CGameID gameID, const char *pchName )
{
	m_mapShortcutDisplayNames.InsertOrOverwrite( gameID, pchName );
}

bool CScreenshotIndex::BReadText( CUtlBuffer &bufText )
{
	// Taken before the parser moves the buffer's read position, because the restorer has to read
	// the same text again.
	const std::string_view text = bufText.PeekRemaining();
	KeyValues kvRoot( k_szRoot );
	kvRoot.SetUsesEscapeSequences( true );
	if ( !kvRoot.LoadFromBuffer( k_szRoot, bufText ) )
		return false;
	// This has to come before any record is read: once a caption is fetched from an int, its
	// spelling is lost.
	if ( !text.empty() )
		CSpellingRestorer( text ).Restore( kvRoot );

	for ( KeyValues *pkvSection = kvRoot.GetFirstSectionKey(); pkvSection; pkvSection = pkvSection->GetNextSectionKey() )
	{
		if ( Q_stricmp( pkvSection->GetName(), k_szShortcutNames ) != 0 )
		{
			// The record's own "gameid" decides which list it joins, not the name of the section
			// around it.
			for ( KeyValues *pkv = pkvSection->GetFirstSectionKey(); pkv; pkv = pkv->GetNextSectionKey() )
				Insert( ReadScreenshotRecord( *pkv ) );
			continue;
		}

		for ( KeyValues *pkv = pkvSection->GetFirstValueKey(); pkv; pkv = pkv->GetNextValueKey() )
		{
			const CGameID gameID( Q_strtoui64( pkv->GetName(), NULL, 10 ) );
			// A name that is already known wins over the one in the text, and among duplicates in
			// the text the first one wins.
			if ( !m_mapShortcutDisplayNames.HasElement( gameID ) )
				SetDisplayName( gameID, pkv->GetString() );
		}
	}
	return true;
}

bool CScreenshotIndex::BWriteText( CUtlBuffer &bufText ) const
{
	// Without escape sequences, one double quote in a caption would make the whole file unreadable.
	KeyValues kvRoot( k_szRoot );
	kvRoot.SetUsesEscapeSequences( true );

	CNumberedKeys games( &kvRoot );
	for ( int iGame : m_mapLocalScreenshots.Slots() )
	{
		// A game with an empty list is written too, but reading it back adds no game, since only
		// Insert creates a list.
		CNumberedKeys records( games.Append( m_mapLocalScreenshots.Key( iGame ).ToUint64() ) );
		for ( const ScreenshotUploadData_t &screenshot : m_mapLocalScreenshots.Element( iGame ) )
			WriteScreenshotRecord( screenshot, *records.AppendNext() );
	}

	// This section may only be added once all games are in, because the appender for the games
	// needs the root to itself.
	CNumberedKeys names( kvRoot.CreateKey( k_szShortcutNames ) );
	for ( int i : m_mapShortcutDisplayNames.Slots() )
		names.Append( m_mapShortcutDisplayNames.Key( i ).ToUint64() )->SetString( m_mapShortcutDisplayNames.Element( i ) );

	return kvRoot.WriteAsText( bufText, false, k_EKeyValuesTextUnsigned64 );
}

DEFINE_VALIDATE( CScreenshotIndex, m_mapLocalScreenshots, m_mapShortcutDisplayNames )
