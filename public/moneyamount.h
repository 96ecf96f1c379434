#pragma once

#include "public/tavoktypes.h"

// Money in the smallest unit of its currency: 199 and k_ECurrencyCodeUSD are $1.99. It crosses pipes as it is.
struct MoneyAmount_t
{
	int32 GetAmount() const { return m_nAmount; }
	ECurrencyCode GetCurrencyCode() const { return m_eCurrencyCode; }
	bool operator==( const MoneyAmount_t & ) const = default;

	int32 m_nAmount = 0;
	ECurrencyCode m_eCurrencyCode = k_ECurrencyCodeNone;
};
static_assert( sizeof( MoneyAmount_t ) == 8 );
