#pragma once

#include "core0/platform.h"

#include <string.h>

// The AES key under which a depot's chunks and file names are encrypted, or no key. It is wiped when it is destroyed.
class CDepotKey
{
public:
	static constexpr uint32 k_cubKey = 32;

	CDepotKey() = default;
	CDepotKey( const CDepotKey & ) = default;
	CDepotKey &operator=( const CDepotKey & ) = default;
	~CDepotKey() { explicit_bzero( m_rgubKey, k_cubKey ); }

	// Bytes of any other length than k_cubKey leave no key.
	void Set( const void *pubKey, uint32 cubKey )
	{
		m_bIsSet = cubKey == k_cubKey;
		if ( m_bIsSet )
			memcpy( m_rgubKey, pubKey, k_cubKey );
	}

	// NULL if there is no key.
	const uint8 *Get() const { return m_bIsSet ? m_rgubKey : NULL; }

private:
	uint8 m_rgubKey[k_cubKey] = {};
	bool m_bIsSet = false;
};
