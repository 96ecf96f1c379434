#pragma once

// Finds things in a loaded module that the module does not export: by the symbol table of its file, or by a pattern of bytes.
//
//	CModuleScanner scanner( dlsym( hModule, "CreateInterface" ) );
//	void *pvCounter = scanner.FindSymbol( "s_cCalls" );
//
// What it finds is tied to one build of the module. Prefer an interface where there is one, as the installer does for the
// library's settings.
// Nothing in the product calls this unit.

#include "core0/platform.h"

#include <string>
#include <unordered_map>

class CModuleScanner
{
public:
	// Takes an address inside the module, or its dlopen handle. With NULL, the scanner finds nothing.
	explicit CModuleScanner( void *pAddressInModule );

	// Returns the first place in the module's image that holds the pattern, or NULL. The mask has one character for each
	// byte of the pattern; '?' lets any byte match.
	const uint8 *FindSignature( const uint8 *pubPattern, const char *pchMask ) const;

	// Takes the linker's name of the symbol. Returns NULL for an unknown one, and always for a stripped file.
	void *FindSymbol( const char *pchName ) const;

private:
	void MeasureImage( uintptr_t unLoadBase );
	void CacheSymbols();

	std::string m_strModulePath;

	// The image: the adjacent, readable mappings of the module's file, from its load address on.
	uint8 *m_pBase = NULL;
	size_t m_cubImage = 0;

	std::unordered_map< std::string, void * > m_mapSymbols;
};
