#pragma once

// What all source files of the friends component need.

#include "clientdll/engine/warngame.h"
#include "clientdll/friends/userfriends.h"
#include "clientdll/user/user.internal.h"
#include "public/callbacks/friends.h"
#include "public/rtime.h"

constexpr char k_szUnknownName[] = "[unknown]";

// A user needs one of these flags to send or get an invitation into a game.
constexpr uint32 k_unFriendFlagsMayInviteToGame = k_EFriendFlagFriend | k_EFriendFlagClanMember;

inline bool BIsValidUser( CTavokID tavokID )
{
	return tavokID.BIndividualAccount() && tavokID.IsValid();
}

// The id under which the service reports on a user, whichever of the user's sessions is meant.
inline CTavokID WithDefaultInstance( CTavokID tavokID )
{
	tavokID.SetAccountInstance( k_unTavokUserDefaultInstance );
	return tavokID;
}

// The pipe whose call is being served, and its app. Each is 0 if there is none.
inline HTavokPipe GetCallingPipe()
{
	return GTavokEngine().GetServicedPipe();
}

inline AppId_t GetCallingApp()
{
	return GTavokEngine().GetAppIDForPipe( GetCallingPipe() );
}

// Fills a string member of a callback record, cutting the string to fit. NULL is the empty string.
template < int N >
void CopyString( char ( &rgchDest )[N], const char *pchSource )
{
	Q_strncpy( rgchDest, OrEmpty( pchSource ), N );
}

// Returns whether the value has changed.
template < class T, class U >
bool BUpdate( T &stored, const U &value )
{
	if ( stored == value )
		return false;
	stored = value;
	return true;
}

// The key of a value about one user or clan, in the "friends" section of the local settings. Existing files have the
// account id as a signed number.
inline CFormatBuffer< 1024 > FriendConfigKey( CTavokID tavokID, const char *pchName )
{
	if ( tavokID.GetEAccountType() == k_EAccountTypeIndividual )
		return CFormatBuffer< 1024 >( "%d\\%s", int32( tavokID.GetAccountID() ), pchName );
	return CFormatBuffer< 1024 >( "%llu\\%s", tavokID.ToUint64(), pchName );
}

// Whether an entry that the local user sends goes into the history. A notice of typing, for example, does not.
inline bool BIsStoredBySender( EChatEntryType eType )
{
	return eType == k_EChatEntryTypeChatMsg || eType == k_EChatEntryTypeUnchecked;
}
