#pragma once

// Handles a message that the service sends unasked. Each area registers its own messages, in the file of their handlers:
//
//	static void OnAccountInfo( CUser &user, CProtoBufMsg< CMsgClientAccountInfo > &msg ) { ... }
//	static const CMessageJobType s_accountInfo( "AccountInfo", k_EMsgClientAccountInfo, OnAccountInfo );
//
// The handler's parameters say what it is for:
//
//	CUser &                 the client user only; for any other user the job asserts and ends
//	CBaseUser &             every kind of user
//	CProtoBufMsg< T > &     a protobuf message that has parsed whole
//	CClientMsg< T > &       a struct message whose body is complete, unless k_EShortMsgReadsZeros is passed as well
//
// The handler runs as a job of the user, and may wait through GJobCur(). If it does, its locals are CJobLocal; with much
// state, derive from CClientJob instead, read the packet with BReadMsg, and register the class as jobtype.h shows.
//
// A message that only becomes a callback for the user interface needs no handler:
//
//	static const CUICallbackJobType s_items( "Items", k_EMsgClientItems,
//		[]( const CMsgItems &body ) { return Items_t{ body.count() }; } );

#include "clientdll/user/base/baseuser.h"
#include "clientdll/user/base/clientmsg.h"
#include "common/jobs/joblocal.h"
#include "common/jobs/jobtype.h"

#include <functional>

// It registers itself for good, so it is a static object. The handler is a function, or a lambda without captures.
class CMessageJobType : public JobType_t
{
public:
	template < class THandler >
	CMessageJobType( const char *pchName, EMsg eMsg, THandler handler, EShortMsg eShortMsg = k_EShortMsgIsDropped )
		: CMessageJobType( pchName, eMsg, Wrap( +handler, eShortMsg ) )
	{}
	CMessageJobType( const CMessageJobType & ) = delete;
	CMessageJobType &operator=( const CMessageJobType & ) = delete;

	// For the job. Returns false if the message was dropped.
	bool BYieldingHandle( CBaseUser &owner, IMsgNetPacket *pPacket ) const { return m_handler.m_fnRun( owner, pPacket ); }

protected:
	struct Handler_t
	{
		bool m_bClientUserOnly;
		std::function< bool( CBaseUser &owner, IMsgNetPacket *pPacket ) > m_fnRun;
	};

	CMessageJobType( const char *pchName, EMsg eMsg, Handler_t handler );

	// Puts the reading of the packet in front of a function of ( CBaseUser &, TMsg & ).
	template < class TMsg, class TFunc >
	static Handler_t ReadThen( bool bClientUserOnly, EShortMsg eShortMsg, TFunc fn )
	{
		struct Received_t
		{
			TMsg m_msg = MsgToReceive< TMsg >();
		};
		auto BRun = [=]( CBaseUser &owner, IMsgNetPacket *pPacket ) {
			CJobLocal< Received_t > received;
			if ( !BReadMsg( received->m_msg, pPacket, eShortMsg ) )
				return false;
			fn( owner, received->m_msg );
			return true;
		};
		return { bClientUserOnly, BRun };
	}

private:
	template < class TOwner, class TMsg >
	static Handler_t Wrap( void ( *pfnHandler )( TOwner &, TMsg & ), EShortMsg eShortMsg )
	{
		static_assert( std::is_same_v< TOwner, CBaseUser > || std::is_same_v< TOwner, CUser > );
		return ReadThen< std::remove_const_t< TMsg > >( std::is_same_v< TOwner, CUser >, eShortMsg,
			[=]( CBaseUser &owner, TMsg &msg ) { pfnHandler( static_cast< TOwner & >( owner ), msg ); } );
	}

	const Handler_t m_handler;
};

// For the client user. The function makes the callback record from the message's body, of either form.
class CUICallbackJobType final : public CMessageJobType
{
public:
	template < class TMakeRecord >
	CUICallbackJobType( const char *pchName, EMsg eMsg, TMakeRecord makeRecord, EShortMsg eShortMsg = k_EShortMsgIsDropped )
		: CMessageJobType( pchName, eMsg, PostingToUI( +makeRecord, eShortMsg ) )
	{}

private:
	template < CallbackRecord TRecord, class TBody >
	static Handler_t PostingToUI( TRecord ( *pfnMakeRecord )( const TBody & ), EShortMsg eShortMsg )
	{
		return ReadThen< SessionMsg_t< TBody > >(
			true, eShortMsg, [=]( CBaseUser &owner, auto &msg ) { owner.PostCallbackToUI( pfnMakeRecord( msg.Body() ) ); } );
	}
};

// Answers the message that started the running job: addresses the reply to the job that asked, and sends it. A job that
// ends without this tells the asking job that it has failed.
bool BSendReply( CBaseUser &user, const IProtoBufMsg &msgRequest, IProtoBufMsg &msgReply );
