#pragma once

// The keys and values of one lobby, or of one member in it. A '/' in a key names a nested section; NULL and "" are no keys.
// The service stores and forwards the binary form without reading it, so received bytes are a stranger's.

#include "core1/KeyValues.h"

#include <string>
#include <string_view>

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

	CLobbyTree() = default;

	// The tree is empty if the bytes are damaged, or if their key names exceed the quota for names from outside.
	explicit CLobbyTree( std::string_view binary );

	CLobbyTree( CLobbyTree && ) = default;
	CLobbyTree &operator=( CLobbyTree &&other );

	// Returns "" for a missing key. The string is valid until the tree changes.
	const char *Get( const char *pchKey ) const;

	// A failure leaves the tree as it was. A NULL value is stored as "".
	[[nodiscard]] ESetResult Set( const char *pchKey, const char *pchValue );

	// Returns false for a missing key.
	[[nodiscard]] bool BDelete( const char *pchKey );

	// The top-level keys. GetByIndex returns NULL for an index out of range.
	int Count() const;
	KeyValues *GetByIndex( int iKey ) const;
	void SortKeys();

	std::string ToBinary() const;

	void Validate( CValidator &validator, const char *pchName );

private:
	KeyValues *Find( const char *pchKey ) const;
	KeyValues *GetFirstKey() const { return m_pkv ? m_pkv->GetFirstSubKey() : NULL; }

	CKeyValuesAutoDelete m_pkv;  // a section without a name; NULL stands for an empty one
};
