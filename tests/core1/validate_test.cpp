/*
 * Checks that DEFINE_VALIDATE walks the listed members, claims the memory they point to and
 * records the path of member names. The test then claims the three texts a second time, and the
 * resulting report shows who claimed them first.
 */
#include "core1/validate.h"

#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <memory>

using namespace std::literals;
using testing::HasSubstr;

namespace
{

struct Part_t
{
	void Validate( CValidator &validator, const char *pchName );
	char *m_pchText;
};

// Differs from Part_t only in having AddRef; two holders of one such object are expected to raise
// no report.
struct SharedPart_t : Part_t
{
	void AddRef();
};

struct Whole_t
{
	void Validate( CValidator &validator, const char *pchName );
	Part_t m_part;
	std::unique_ptr< Part_t > m_pPart;
	std::unique_ptr< Part_t > m_pNone;
	SharedPart_t *m_pFirstHolder;
	SharedPart_t *m_pSecondHolder;
};

DEFINE_VALIDATE( Part_t, m_pchText )
DEFINE_VALIDATE( Whole_t, m_part, m_pPart, m_pNone, m_pFirstHolder, m_pSecondHolder )

}  // namespace

TEST( Validate, WalksEachMemberOfAListUnderItsName )
{
	char rgchTexts[3];
	SharedPart_t shared{ { &rgchTexts[2] } };
	Whole_t whole{ { &rgchTexts[0] }, std::make_unique< Part_t >( &rgchTexts[1] ), nullptr, &shared, &shared };

	CSpewCapture spew;
	CValidator validator;
	whole.Validate( validator, "whole" );
	EXPECT_EQ( spew.Take(), "" );
	EXPECT_TRUE( validator.IsClaimed( whole.m_pPart.get() ) );
	EXPECT_TRUE( validator.IsClaimed( &shared ) );
	// m_part lies inside whole, so it isn't a block of its own to claim.
	EXPECT_FALSE( validator.IsClaimed( &whole.m_part ) );

	// The shared text is named after the first holder in list order.
	const char *const k_rgpchOwners[] = { "m_part", "m_pPart", "m_pFirstHolder" };
	for ( int iText = 0; iText < 3; iText++ )
	{
		validator.ClaimMemory( &rgchTexts[iText] );
		EXPECT_THAT( spew.Take(), HasSubstr( "claimed by Whole_t whole / Part_t "s + k_rgpchOwners[iText] + " and by" ) );
	}
}
