#include "tools/tavokcmd/modulescanner.h"

#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <link.h>
#include <stdio.h>
#include <string.h>
#include <vector>

namespace
{
constexpr bool k_bIs32Bit = sizeof( void * ) == 4;

// Returns nothing unless all the records lie inside the file.
template < class T >
std::vector< T > ReadRecords( std::ifstream &file, uint64 ulOffset, uint64 cRecords )
{
	const uint64 cubFile = file.seekg( 0, std::ios::end ).tellg();
	if ( !file || ulOffset > cubFile || cRecords > ( cubFile - ulOffset ) / sizeof( T ) )
		return {};

	std::vector< T > vecRecords( cRecords );
	if ( !file.seekg( ulOffset ).read( reinterpret_cast< char * >( vecRecords.data() ), cRecords * sizeof( T ) ) )
		return {};
	return vecRecords;
}

bool BIsModuleOfThisMachine( const ElfW( Ehdr ) & header )
{
	return memcmp( header.e_ident, ELFMAG, SELFMAG ) == 0 &&
		header.e_ident[EI_CLASS] == ( k_bIs32Bit ? ELFCLASS32 : ELFCLASS64 ) && header.e_ident[EI_DATA] == ELFDATA2LSB &&
		header.e_ident[EI_VERSION] == EV_CURRENT && ( header.e_type == ET_EXEC || header.e_type == ET_DYN ) &&
		header.e_machine == ( k_bIs32Bit ? EM_386 : EM_X86_64 ) && header.e_version == EV_CURRENT &&
		header.e_shstrndx != SHN_UNDEF;
}
}  // namespace

CModuleScanner::CModuleScanner( void *pAddressInModule )
{
	if ( !pAddressInModule )
		return;

	Dl_info info;
	const link_map *pHandle = static_cast< link_map * >( pAddressInModule );
	const bool bIsAddress = dladdr( pAddressInModule, &info );
	m_strModulePath = bIsAddress ? info.dli_fname : pHandle->l_name;
	MeasureImage( bIsAddress ? reinterpret_cast< uintptr_t >( info.dli_fbase ) : pHandle->l_addr );
	if ( m_pBase )
		CacheSymbols();
}

void CModuleScanner::MeasureImage( uintptr_t unLoadBase )
{
	std::ifstream maps( "/proc/self/maps" );
	if ( !maps )
		return;

	uint64 ulImageInode = 0;
	for ( std::string strLine; getline( maps, strLine ); )
	{
		uint64 ulStart, ulEnd, ulInode;
		char chReadable;
		if ( sscanf( strLine.c_str(), "%llx-%llx %c%*s %*x %*x:%*x %llu", &ulStart, &ulEnd, &chReadable, &ulInode ) != 4 )
			continue;
		if ( m_cubImage == 0 && ulStart != unLoadBase )
			continue;
		if ( m_cubImage != 0 && ( ulStart != unLoadBase + m_cubImage || ulInode != ulImageInode || chReadable != 'r' ) )
			break;
		ulImageInode = ulInode;
		m_cubImage = ulEnd - unLoadBase;
	}

	if ( m_cubImage == 0 )
	{
		fprintf( stderr, "%s: Unable to find the memory mapping of %s, using file size instead !\n", "CModuleScanner",
			m_strModulePath.c_str() );
		std::error_code error;
		const uint64 cubFile = std::filesystem::file_size( m_strModulePath, error );
		if ( error )
		{
			fprintf( stderr, "%s: Failed to find the file size !\n", "CModuleScanner" );
			return;
		}
		m_cubImage = cubFile;
	}
	m_pBase = reinterpret_cast< uint8 * >( unLoadBase );
}

void CModuleScanner::CacheSymbols()
{
	std::ifstream file( m_strModulePath, std::ios::binary );
	const auto vecHeader = ReadRecords< ElfW( Ehdr ) >( file, 0, 1 );
	if ( vecHeader.empty() || !BIsModuleOfThisMachine( vecHeader[0] ) )
		return;

	const auto vecSections = ReadRecords< ElfW( Shdr ) >( file, vecHeader[0].e_shoff, vecHeader[0].e_shnum );
	for ( const auto &table : vecSections )
	{
		if ( table.sh_type != SHT_SYMTAB || table.sh_link >= vecSections.size() )
			continue;

		const auto &names = vecSections[table.sh_link];
		std::vector< char > vecNames = ReadRecords< char >( file, names.sh_offset, names.sh_size );
		vecNames.push_back( '\0' );
		for ( const auto &symbol : ReadRecords< ElfW( Sym ) >( file, table.sh_offset, table.sh_size / sizeof( ElfW( Sym ) ) ) )
		{
			if ( symbol.st_value != 0 && symbol.st_name < vecNames.size() )
				m_mapSymbols[&vecNames[symbol.st_name]] = m_pBase + symbol.st_value;
		}
	}
}

// The search crosses the gaps that the address sanitizer keeps between a module's variables.
__attribute__( ( no_sanitize_address ) ) const uint8 *CModuleScanner::FindSignature(
	const uint8 *pubPattern, const char *pchMask ) const
{
	const size_t cubPattern = pchMask ? strlen( pchMask ) : 0;
	if ( cubPattern == 0 )
		return NULL;

	for ( size_t iStart = 0; cubPattern <= m_cubImage - iStart; iStart++ )
	{
		size_t cubEqual = 0;
		while ( cubEqual < cubPattern && ( pchMask[cubEqual] == '?' || m_pBase[iStart + cubEqual] == pubPattern[cubEqual] ) )
			cubEqual++;
		if ( cubEqual == cubPattern )
			return m_pBase + iStart;
	}
	return NULL;
}

void *CModuleScanner::FindSymbol( const char *pchName ) const
{
	const auto it = m_mapSymbols.find( pchName );
	return it != m_mapSymbols.end() ? it->second : NULL;
}
