#include "clientdll/user/base/userpart.h"

#include "clientdll/user/base/baseuser.h"

CUserPart::CUserPart( CBaseUser &user ) : m_parts( user.GetParts() )
{
	m_parts.m_vecParts.AddToTail( this );
}

CUserPart::~CUserPart()
{
	m_parts.m_vecParts.FindAndRemove( this );
}

CTavokID CUserPart::GetAccount() const
{
	return m_parts.GetAccount();
}

void CUserParts::TurnTo( CTavokID tavokID )
{
	tavokID.SetAccountInstance( k_unTavokUserDefaultInstance );
	if ( !tavokID.BIndividualAccount() || !tavokID.IsValid() || tavokID == m_tavokIDAccount )
		return;

	Tell( &CUserPart::OnAccountChanged, std::exchange( m_tavokIDAccount, tavokID ) );
}
