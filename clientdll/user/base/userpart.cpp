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

bool CUserParts::BTurnTo( CTavokID tavokID )
{
	tavokID.SetAccountInstance( k_unTavokUserDefaultInstance );
	if ( !tavokID.BIndividualAccount() || !tavokID.IsValid() || tavokID == m_tavokIDAccount )
		return false;

	const CTavokID tavokIDFormer = std::exchange( m_tavokIDAccount, tavokID );
	m_cAccountChanges += tavokIDFormer.IsValid();
	if ( tavokIDFormer.IsValid() )
		Tell( &CUserPart::OnAccountChanged, tavokIDFormer );
	else
		Tell( &CUserPart::OnFirstAccount );
	return tavokIDFormer.IsValid();
}
