#pragma once

// The keys and values of one lobby, or of one member in it. A '/' in a key names a nested section; NULL and "" are no keys.
// Names match without regard to case.
//
// The service stores and forwards the binary form, which is that of KeyValues, without reading it. So received bytes are a
// stranger's. KeyValues keeps each name for the life of the process, and a hostile player could fill its table within
// minutes. A lobby's tree therefore owns its names.

#include "public/tavoktypes.h"

#include <string>
#include <string_view>
#include <vector>

class CValidator;

class CLobbyTree
{
public:
	// The limit of the binary form.
	static constexpr int k_cubMax = 8192;

	enum ESetResult
	{
		k_ESetDone,
		k_ESetBadKey,
		k_ESetOverflow,
	};

	struct Key_t
	{
		std::string m_strName = {};
		std::string m_strValue = {};  // "" for a section
		bool m_bSection = false;
		std::vector< Key_t > m_vecKeys = {};  // of a section
	};

	CLobbyTree() = default;

	// The tree is empty if the bytes are damaged.
	explicit CLobbyTree( std::string_view binary );

	CLobbyTree( CLobbyTree && ) = default;
	CLobbyTree &operator=( CLobbyTree && ) = default;

	// Returns "" for a missing key. The string is valid until the tree changes.
	const char *Get( const char *pchKey ) const;

	// A failure leaves the tree as it was. A NULL value is stored as "".
	[[nodiscard]] ESetResult Set( const char *pchKey, const char *pchValue );

	// Returns false for a missing key.
	[[nodiscard]] bool BDelete( const char *pchKey );

	// The top-level keys. GetByIndex returns NULL for an index out of range.
	int Count() const { return m_vecKeys.size(); }
	const Key_t *GetByIndex( int iKey ) const { return iKey >= 0 && iKey < Count() ? &m_vecKeys[iKey] : NULL; }
	void SortKeys();

	std::string ToBinary() const;

	void Validate( CValidator &validator, const char *pchName );

private:
	std::vector< Key_t > m_vecKeys;
};
