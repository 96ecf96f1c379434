// A request's headers, parameters and body.

#include "common/net/http/http.h"

#include "core0/urltools.h"
#include "core1/checksum_hash.h"
#include "core1/validate.h"

#include <string>

namespace
{
// The index of POST parameters is built when a look-up has compared this many names without a match.
constexpr int k_cPostParamsComparedOneByOne = 8;

constexpr int k_cubUserAgent = 256;

// Ignores case, so that one index serves both kinds of look-up.
uint32 HashParamName( const char *pchName )
{
	return MurmurHash3_32( pchName, Q_strlen( pchName ), k_nMurmurHashMapSeed, true );
}

bool BIsNamed( const CHTTPRequestParam &param, const char *pchName, bool bMatchCase )
{
	return ( bMatchCase ? strcmp( param.GetName(), pchName ) : Q_stricmp( param.GetName(), pchName ) ) == 0;
}

// Returns the first match in [iBegin, iEnd), or -1.
int FindParam(
	const CHTTPRequest::Params_t &vecParams, const char *pchName, bool bMatchCase, int iBegin = 0, int iEnd = INT32_MAX )
{
	for ( int i = iBegin; i < iEnd && i < vecParams.Count(); i++ )
	{
		if ( BIsNamed( vecParams[i], pchName, bMatchCase ) )
			return i;
	}
	return vecParams.InvalidIndex();
}

const CHTTPRequestParam *ParamAt( const CHTTPRequest::Params_t &vecParams, int iParam )
{
	return vecParams.IsValidIndex( iParam ) ? &vecParams[iParam] : NULL;
}

void ReplaceOrAppend( CHTTPRequest::Params_t &vecParams, int iParam, CHTTPRequestParam param )
{
	if ( vecParams.IsValidIndex( iParam ) )
		vecParams[iParam] = std::move( param );
	else
		vecParams.AddToTail( std::move( param ) );
}

std::string URLDecode( std::string_view text )
{
	std::string strDecoded( text );
	strDecoded.resize( Q_URLDecode( strDecoded.data(), text.size() + 1, strDecoded.data(), text.size() ) );
	return strDecoded;
}
}  // namespace

CHTTPRequestParam::CHTTPRequestParam( CUtlString strName, const void *pvValue, uint32 cubValue )
	: m_strName( std::move( strName ) )
{
	m_vecValue.EnsureCapacity( cubValue + 1 );
	if ( cubValue > 0 )
		m_vecValue.AddCountToTail( cubValue, static_cast< const char * >( pvValue ) );
	m_vecValue.AddToTail( '\0' );
}

template < class T >
T CHTTPRequestParam::GetValueAs() const
{
	if constexpr ( std::is_pointer_v< T > )
		return GetValue();
	else if constexpr ( std::is_floating_point_v< T > )
		return Q_atof( GetValue() );
	else if constexpr ( std::is_same_v< T, bool > || std::is_same_v< T, int32 > )
		return static_cast< T >( Q_atoi( GetValue() ) );
	else if constexpr ( std::is_signed_v< T > )
		return Q_strtoi64( GetValue(), NULL, 10 );
	else
		return static_cast< T >( Q_strtoui64( GetValue(), NULL, 10 ) );
}

template const char *CHTTPRequestParam::GetValueAs() const;
template bool CHTTPRequestParam::GetValueAs() const;
template int32 CHTTPRequestParam::GetValueAs() const;
template uint32 CHTTPRequestParam::GetValueAs() const;
template int64 CHTTPRequestParam::GetValueAs() const;
template uint64 CHTTPRequestParam::GetValueAs() const;
template float CHTTPRequestParam::GetValueAs() const;

DEFINE_VALIDATE( CHTTPRequestParam, m_strName, m_vecValue )

CUtlString CHTTPRequest::GetURLForLog() const
{
	const size_t cchPath = strcspn( m_strURL, "?" );
	return CUtlString( m_strURL.Get(), m_cchLogURL ? std::min< size_t >( cchPath, m_cchLogURL ) : cchPath );
}

const char *CHTTPRequest::GetRequestHeaderValue( const char *pchName, const char *pchDefault ) const
{
	return CHTTPUtil::GetHeaderValue( m_pkvRequestHeaders, pchName, pchDefault );
}

void CHTTPRequest::SetRequestHeaderValue( const char *pchName, const char *pchValue )
{
	if ( KeyValues *pkvHeader = m_pkvRequestHeaders->FindLiteralKey( pchName, true ) )
		pkvHeader->SetString( pchValue );
}

void CHTTPRequest::SetUserAgentInfo( const char *pchInfo )
{
	if ( pchInfo )
		SetRequestHeaderValue( "User-Agent", CFormatBuffer< k_cubUserAgent >( "%s (%s)", k_pchDefaultUserAgent, pchInfo ) );
}

bool CHTTPRequest::BGetForwardedForIP( uint32 *punIP ) const
{
	const char *pchAddress = GetRequestHeaderValue( "X-Forwarded-For" );
	if ( !pchAddress )
		return false;
	if ( const char *pchComma = strrchr( pchAddress, ',' ) )
		pchAddress = pchComma + 1;

	netadr_t adr;
	adr.SetFromString( pchAddress + strspn( pchAddress, " " ) );
	*punIP = adr.ip;
	return true;
}

void CHTTPRequest::SetGETParamRaw( const char *pchName, const void *pvValue, uint32 cubValue )
{
	CHTTPRequestParam param( pchName, pvValue, cubValue );
	int iParam = FindParam( m_vecGetParams, param.GetName(), true );
	ReplaceOrAppend( m_vecGetParams, iParam, std::move( param ) );
}

void CHTTPRequest::SetPOSTParamRaw( const char *pchName, const void *pvValue, uint32 cubValue )
{
	CHTTPRequestParam param( pchName, pvValue, cubValue );
	int iParam = FindPostParam( param.GetName(), true );
	ReplaceOrAppend( m_vecPostParams, iParam, std::move( param ) );
	KeepIndexInStep();
}

bool CHTTPRequest::BParseURLEncodedDataAndSetGetOrPostParams( const char *pchData, uint32 cubData, bool bPost )
{
	RetrieveURLEncodedData( pchData, cubData, bPost ? m_vecPostParams : m_vecGetParams );
	if ( !bPost )
		return true;
	KeepIndexInStep();
	return m_vecPostParams.Count() <= k_cMaxPostParams;
}

void CHTTPRequest::RetrieveURLEncodedData( const char *pchData, uint32 cubData, Params_t &vecParams )
{
	std::string_view data( pchData, cubData );
	if ( data.starts_with( '?' ) )
		data.remove_prefix( 1 );

	for ( std::string_view pair : Q_SplitString( data, '&' ) )
	{
		size_t iEquals = pair.find( '=' );
		if ( iEquals == pair.npos )
			continue;
		CUtlString strName( URLDecode( pair.substr( 0, iEquals ) ) );
		std::string strValue = URLDecode( pair.substr( iEquals + 1 ) );
		vecParams.AddToTail( CHTTPRequestParam( std::move( strName ), strValue.data(), strValue.size() ) );
	}
}

const CHTTPRequestParam *CHTTPRequest::GetGETParam( const char *pchName, bool bMatchCase )
{
	return ParamAt( m_vecGetParams, FindParam( m_vecGetParams, pchName, bMatchCase ) );
}

const CHTTPRequestParam *CHTTPRequest::GetPOSTParam( const char *pchName, bool bMatchCase )
{
	return ParamAt( m_vecPostParams, FindPostParam( pchName, bMatchCase ) );
}

const CHTTPRequestParam *CHTTPRequest::GetGETOrPOSTParam( const char *pchName, bool bMatchCase )
{
	const CHTTPRequestParam *pParam = GetPOSTParam( pchName, bMatchCase );
	return pParam ? pParam : GetGETParam( pchName, bMatchCase );
}

int CHTTPRequest::FindPostParam( const char *pchName, bool bMatchCase )
{
	if ( m_treePostParamNameHashes.IsEmpty() )
	{
		int iParam = FindParam( m_vecPostParams, pchName, bMatchCase, 0, k_cPostParamsComparedOneByOne );
		if ( m_vecPostParams.IsValidIndex( iParam ) || m_vecPostParams.Count() < k_cPostParamsComparedOneByOne )
			return iParam;
		if ( !BPopulatePostParamNameHashes() )
			return FindParam( m_vecPostParams, pchName, bMatchCase, k_cPostParamsComparedOneByOne );
	}
	return FindPostParamByHash( pchName, bMatchCase );
}

// Equal hashes are in the order of their insertion, so the first match is the first parameter of that name.
int CHTTPRequest::FindPostParamByHash( const char *pchName, bool bMatchCase ) const
{
	Assert( (int) m_treePostParamNameHashes.Count() == (int) m_vecPostParams.Count() );

	const auto &tree = m_treePostParamNameHashes;
	uint32 unHash = HashParamName( pchName );
	for ( int iNode = tree.FindFirst( unHash ); iNode != tree.InvalidIndex() && tree[iNode] == unHash;
		  iNode = tree.NextInorder( iNode ) )
	{
		Assert( m_vecPostParams.IsValidIndex( iNode ) );
		if ( BIsNamed( m_vecPostParams[iNode], pchName, bMatchCase ) )
			return iNode;
	}
	return m_vecPostParams.InvalidIndex();
}

bool CHTTPRequest::BPopulatePostParamNameHashes()
{
	Assert( m_vecPostParams.Count() < 65535 );
	if ( m_vecPostParams.Count() > k_cMaxPostParams )
		return false;

	m_treePostParamNameHashes.RemoveAll();
	IndexNewPostParams();
	return true;
}

// Call this after appending parameters. If there are too many for the index, it is removed.
void CHTTPRequest::KeepIndexInStep()
{
	if ( m_vecPostParams.Count() > k_cMaxPostParams )
		m_treePostParamNameHashes.Purge();
	else if ( !m_treePostParamNameHashes.IsEmpty() )
		IndexNewPostParams();
}

void CHTTPRequest::IndexNewPostParams()
{
	for ( int iIndex = m_treePostParamNameHashes.Count(); iIndex < m_vecPostParams.Count(); iIndex++ )
	{
		int iNode = m_treePostParamNameHashes.Insert( HashParamName( m_vecPostParams[iIndex].GetName() ) );
		Assert( iNode == iIndex );
	}
}

bool CHTTPRequest::SetRawBody( const void *pvData, uint32 cubData )
{
	m_bufBody.CopyBuffer( pvData, cubData );
	return uint32( m_bufBody.TellPut() ) == cubData;
}

DEFINE_VALIDATE( CHTTPRequest, m_pkvRequestHeaders, m_vecGetParams, m_vecPostParams, m_treePostParamNameHashes, m_strHostname,
	m_strURL, m_bufBody )
