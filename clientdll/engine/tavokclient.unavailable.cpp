// Methods whose work belongs to the server browser, which this library does not have.

#include "clientdll/engine/tavokclient.h"

IClientMatchmakingServers *CTavokClient::GetIClientMatchmakingServers( HTavokUser, HTavokPipe, const char * )
{
	return NULL;
}

void CTavokClient::RunFrame() {}
