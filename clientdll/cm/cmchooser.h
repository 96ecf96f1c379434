#pragma once

// Chooses the connection manager (CM) and the transport of a session's next attempt to connect.
//
//	const EConnectionType eType = chooser.ChooseConnectionType();
//	CNet::AsyncConnect( eType, ..., chooser.GetCMsToTry(), ... );
//	// and then one of OnTransportConnected and OnConnectFailed
//
// The list comes from the command cm_force_change, or else from what the service last sent, or else from the settings of the
// universe. A CM that fails is set aside for 15 minutes. The transport is UDP until that has failed too often, and then TCP.

#include "common/jobs/scheduledfunction.h"
#include "common/net/nettypes.h"
#include "core1/netadr.h"
#include "public/core1/utlvector.h"
#include "public/types/session.h"

class CBaseUser;
class CMsgClientCMList;

class CCMChooser
{
public:
	CCMChooser();

	// Comes before anything else. The user runs the job that looks up the CM of last resort.
	void SetUser( CBaseUser *pUser ) { m_pBaseUser = pUser; }

	void BuildCMList();
	void SetCMList( const netadr_t *pAddresses, int nCount );
	void AddCMAddressIfAbsent( uint32 unIP, uint16 usPort );
	const CUtlVector< netadr_t > &GetCMList() const { return m_VecNetAdrCMs; }
	CUtlVector< netadr_t > GetCMsToTry() const;  // the list, with a port for each address

	// Stores the service's list for the next call of BuildCMList. The current list stays.
	void HandleCMList( const CMsgClientCMList &body );
	// Sets every port of the host aside.
	void MarkCMBad( const netadr_t &adrCM );

	EConnectionType ChooseConnectionType();
	void ForceConnectionType( EConnectionType eType ) { m_eForcedConnectionType = eType; }  // 0 returns to the automatic choice

	// How connections over each transport fare decides the next choice.
	void OnTransportConnected( EConnectionType eType );
	void OnConnectFailed( EConnectionType eType, EResult eResult );
	void OnDisconnected( EConnectionType eType, EResult eResult );

	void Validate( CValidator &validator, const char *pchName );

private:
	struct BadCMData_t
	{
		netadr_t m_adrCM;
		RTime32 m_rtimePenaltyEnd;
	};

	void RestoreDefaultAndBadCMs();
	void ScheduledRestoreBadCMs();
	void SetNCTF( bool bTCPHasWorked );
	void ScheduledClearForceTCP();

	CBaseUser *m_pBaseUser = NULL;

	CUtlVector< netadr_t > m_VecNetAdrCMs;
	CUtlVector< BadCMData_t > m_VecNetAdrBadCMs;
	uint32 m_unCMListCRC = 0;  // of the built-in list; a cached list is used only if it was stored under this number

	EConnectionType m_eForcedConnectionType = {};
	uint32 m_cUDPConnectFailures = 0;
	uint32 m_cUDPIOFailures = 0;
	uint32 m_cTCPConnectFailures = 0;
	bool m_bNCTF;  // TCP has worked on this machine, so UDP is given up sooner; kept in the configuration store
	bool m_bSwitchedToTCP = false;

	CScheduledFunction< CCMChooser > m_ScheduledRestoreBadCMs{ this, &CCMChooser::ScheduledRestoreBadCMs };
	CScheduledFunction< CCMChooser > m_ScheduledClearForceTCP{ this, &CCMChooser::ScheduledClearForceTCP };
};

// Spreads the clients over the servers of a list.
void ShuffleServers( CUtlVector< netadr_t > &vecAddresses );
