#pragma once

// Calls the service's methods by name, with protobuf messages in and out. Nothing in the product calls this unit.

#include "core0/platform.h"

class CUser;

namespace google::protobuf
{
class Message;
}

// A reply's header may carry further values, which are passed on.
enum ETransportError : int32
{
	k_ETransportErrorNone = 1,
	k_ETransportErrorNotSent = 2,
	k_ETransportErrorNoReply = 3,
	k_ETransportErrorSerializeFailed = 4,
	k_ETransportErrorOther = 103,
};

// peError may be NULL. Both methods fail while the user is logged off.
class IClientUnifiedServiceTransport
{
public:
	virtual ~IClientUnifiedServiceTransport() = default;

	// For jobs only. Returns true if the service answered with k_EResultOK.
	[[nodiscard]] virtual bool BYieldingSendMethod( const char *pchMethod, const google::protobuf::Message &request,
		google::protobuf::Message *pResponse, ETransportError *peError ) = 0;

	// For a method without a reply. Returns true if the message was sent.
	[[nodiscard]] virtual bool BSendNotification(
		const char *pchMethod, const google::protobuf::Message &body, ETransportError *peError ) = 0;
};

class CClientUnifiedServiceTransport final : public IClientUnifiedServiceTransport
{
public:
	explicit CClientUnifiedServiceTransport( CUser &user ) : m_user( user ) {}

	bool BYieldingSendMethod( const char *pchMethod, const google::protobuf::Message &request,
		google::protobuf::Message *pResponse, ETransportError *peError ) override;
	bool BSendNotification( const char *pchMethod, const google::protobuf::Message &body, ETransportError *peError ) override;

private:
	CUser &m_user;
};
