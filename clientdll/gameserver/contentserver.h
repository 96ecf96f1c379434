#pragma once

// The user that one of the service's content servers runs as. It asks the service whether a user may have a piece of content;
// the verdict is CSContentApproved_t or CSContentDenied_t on every pipe. Its history is in logs/contentserver_log.txt.

#include "clientdll/user/base/baseuser.h"
#include "common/log/logfile.h"
#include "interfaces/iclientcontentserver.h"

class CContentServer final : public CBaseUser, public IClientContentServer
{
public:
	explicit CContentServer( HTavokUser hTavokUser );
	~CContentServer() override;

	// IClientContentServer

	void LogOn( uint32 unContentServerID ) override;
	void LogOff() override { CBaseUser::LogOff(); }

	// Returns false unless the server is logged on. The last two arguments are sent only with bWithExtension.
	bool SendClientContentAuthRequest(
		CTavokID tavokID, uint32 unContentID, bool bWithExtension, uint64 ulExtension, bool bExtensionFlag ) override;

	HTavokUser GetHTavokUser() override { return CBaseUser::GetHTavokUser(); }
	CTavokID GetTavokID() override { return CBaseUser::GetTavokID(); }
	bool BLoggedOn() override { return CBaseUser::BLoggedOn(); }
	ELogonState GetLogonState() override { return CBaseUser::GetLogonState(); }
	bool BConnected() override { return CBaseUser::BConnected(); }
	uint32 RaiseConnectionPriority( EConnectionPriority ePriority ) override;
	void ResetConnectionPriority( int32 hPriority ) override { CBaseUser::ResetConnectionPriority( hPriority ); }
	void SetCellID( CellID_t unCellID ) override { CBaseUser::SetCellID( unCellID ); }

	// CBaseUser

	CContentServer *GetCContentServer() override { return this; }

private:
	CLogFile m_ContentServerLog;
};
