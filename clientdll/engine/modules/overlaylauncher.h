#pragma once

// Gives running games their in-game overlay. The overlay module inside a game process writes a request into a stream in
// shared memory. For each request the engine starts the program "quillhudui", which draws the overlay, or in TV mode
// tells the user interface to draw it. Main-loop thread only.

#include "public/core1/utlvector.h"
#include "public/servertime.h"
#include "public/tavokid.h"

#include <memory>

class CSharedMemStream;
class CUser;

// A running game's overlay state once the TV-mode interface has been asked to draw its overlay.
constexpr uint32 k_eOverlayStateTVMode = 2;

class COverlayLauncher
{
public:
	COverlayLauncher();
	~COverlayLauncher();  // overlay programs that still run are left running

	// Called once in each step of the main loop. Handles at most two requests, and none without a user.
	void CheckForOverlayInstancesNeeded( CUser *pGlobalUser );

private:
	struct Request_t;

	bool BReadRequest( Request_t *pRequest );
	void HandleRequest( CUser &user, const Request_t &request );
	void StartOverlayProgram( CUser &user, uint32 unGameProcessID, CGameID gameID );
	void ReapEndedPrograms();

	std::unique_ptr< CSharedMemStream > m_pStream;
	CSTime m_STimeNextAttempt{ 0 };
	CUtlVector< int > m_vecChildProcessIDs;
};
