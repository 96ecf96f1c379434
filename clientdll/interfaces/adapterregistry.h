#pragma once

// Turns a version string into an adapter for one user on one pipe, and keeps the adapter until that user or pipe is released
// through a client version. Games get here through the getters of "TavokClient006" and its successors:
//
//	auto *pClient = static_cast< ITavokClient012 * >( CreateInterface( "TavokClient012", NULL ) );
//	HTavokPipe hPipe = pClient->CreateTavokPipe();
//	HTavokUser hUser = pClient->ConnectToGlobalUser( hPipe );
//	auto *pFriends = static_cast< ITavokFriends009 * >( pClient->GetITavokFriends( hUser, hPipe, "TavokFriends009" ) );
//
// The classes are in the generated headers "published/itavok<family>.h". Any thread but the engine's may call.

#include "public/tavokid.h"

class CValidator;

// Returns the same object for the same user, pipe and version. A NULL family finds every version. Returns NULL for an
// unknown version, one of another family, and a pipe or user that is not open.
//
// Every call asks the engine for the pipe's app, and makes it the default game unless it is 0.
void *GetOrCreateAdapter( HTavokUser hUser, HTavokPipe hPipe, const char *pchVersion, const char *pchFamily );

void ReleaseAdaptersOfPipe( HTavokPipe hPipe );

// Does nothing while the user is still open on the pipe.
void ReleaseAdaptersOfUser( HTavokUser hUser, HTavokPipe hPipe );

// The game id that adapters pass on if a public method does not name a game. The whole process has one default game id, which
// is 0 at first.
CGameID GetDefaultGameID();
void SetDefaultGameID( CGameID gameID );

void ValidateInterfaceAdapters( CValidator &validator );
