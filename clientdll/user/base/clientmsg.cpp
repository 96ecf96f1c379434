#include "clientdll/user/base/clientmsg.h"

bool BReadMsg( IProtoBufMsg &msg, IMsgNetPacket *pPacket, EShortMsg )
{
	msg.InitFromPacket( pPacket );
	return msg.BIsValid();
}

bool BReadMsg( CMsgBase &msg, IMsgNetPacket *pPacket, EShortMsg eShortMsg )
{
	if ( pPacket->GetEMsgFormatType() != k_EMsgFormatTypeClientStruct )
		return false;

	msg.SetFromPacket( pPacket );
	return !msg.BIsTooShort() || eShortMsg == k_EShortMsgReadsZeros;
}
