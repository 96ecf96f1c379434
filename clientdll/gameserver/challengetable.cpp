/*
 * Keeps the entries in a linked list, ordered by the time they were last handed out, with a hash
 * map from address to list index. GetChallenge puts new and renewed entries at the tail, so the
 * head is the oldest, and both the expiry sweep and a full table take from there. Each entry must
 * stand in both containers, so removal goes through Remove.
 */
#include "clientdll/gameserver/challengetable.h"

#include "common/crypto/crypto.h"
#include "common/net/net_misc.h"
#include "core1/validate.h"

static constexpr int64 k_cMicroSecChallengeLife = 3600 * 1'000'000ll;
static constexpr uint32 k_unChallengeMask = 0x0FFFFFFF;

bool CChallengeTable::Challenge_t::BHasExpired() const
{
	return m_timeHandedOut.GetMicroSecsPassed() > k_cMicroSecChallengeLife;
}

uint32 CChallengeTable::GetChallenge( uint32 unIP )
{
	if ( const int *piChallenge = m_mapIPToChallenge.FindElement( unIP ) )
	{
		m_listChallenges.LinkToTail( *piChallenge );
		m_listChallenges[*piChallenge].m_timeHandedOut.SetToServerTime();
		return m_listChallenges[*piChallenge].m_unChallenge;
	}

	if ( m_listChallenges.Count() == k_cMaxAddresses )
		Remove( m_listChallenges.Head() );

	uint32 unChallenge = 0;
	CCrypto::GenerateRandomBlock( reinterpret_cast< uint8 * >( &unChallenge ), sizeof( unChallenge ) );
	// Clears the top four bits: 0xFFFFFFFF would become 0x0FFFFFFF.
	unChallenge &= k_unChallengeMask;
	m_mapIPToChallenge.InsertOrOverwrite( unIP, m_listChallenges.AddToTail( { unIP, unChallenge, CSTime() } ) );
	return unChallenge;
}

bool CChallengeTable::BCheckChallenge( uint32 unIP, uint32 unChallenge )
{
	if ( unIP == k_unLoopbackIP )
		return true;

	// Drops expired entries, but not the sender's own: after a wrong number, GetChallenge renews that entry with its old number.
	for ( int iOldest : m_listChallenges.Indices() )
	{
		if ( m_listChallenges[iOldest].m_unIP == unIP || !m_listChallenges[iOldest].BHasExpired() )
			break;
		Remove( iOldest );
	}

	const int *piChallenge = m_mapIPToChallenge.FindElement( unIP );
	if ( !piChallenge || m_listChallenges[*piChallenge].m_unChallenge != unChallenge )
		return false;
	if ( !m_listChallenges[*piChallenge].BHasExpired() )
		return true;

	// The number was right but too old. The sweep above spares the sender's own entry, so it is
	// removed here.
	Remove( *piChallenge );
	return false;
}

void CChallengeTable::Remove( int iChallenge )
{
	// The map goes first, because its key is read from the list entry that Free gives up.
	m_mapIPToChallenge.Remove( m_listChallenges[iChallenge].m_unIP );
	m_listChallenges.Free( iChallenge );
}

DEFINE_VALIDATE( CChallengeTable, m_listChallenges, m_mapIPToChallenge )
