#include "common/settings/registrymanager.h"

namespace
{
struct RegPath_t
{
	bool BParse( const char *pchPath )
	{
		return BParseRegPath( pchPath, &m_eRoot, m_rgchKey, sizeof( m_rgchKey ), m_rgchValueName, sizeof( m_rgchValueName ) );
	}

	ERegKeyRoot m_eRoot = k_ERegKeyRootLocalMachine;
	char m_rgchKey[256] = "";
	char m_rgchValueName[256] = "";
};
}  // namespace

CRegistryManager *GetRegistryManager()
{
	static constinit CRegistryManager s_registryManager;
	return &s_registryManager;
}

bool BSetRegistryValueStrByPath( IRegistryInterface *pRegistry, const char *pchPath, const char *pchValue )
{
	RegPath_t path;
	return path.BParse( pchPath ) && pRegistry->BSetValueStr( path.m_eRoot, path.m_rgchKey, path.m_rgchValueName, pchValue );
}

bool BGetRegistryValueStrByPath( IRegistryInterface *pRegistry, const char *pchPath, char *pchOut, int cchOut )
{
	RegPath_t path;
	return path.BParse( pchPath ) &&
		pRegistry->BGetValueStr( path.m_eRoot, path.m_rgchKey, path.m_rgchValueName, pchOut, cchOut );
}

bool BSetRegistryValueUintByPath( IRegistryInterface *pRegistry, const char *pchPath, uint32 unValue )
{
	RegPath_t path;
	return path.BParse( pchPath ) && pRegistry->BSetValueUint( path.m_eRoot, path.m_rgchKey, path.m_rgchValueName, unValue );
}

bool BGetRegistryValueUintByPath( IRegistryInterface *pRegistry, const char *pchPath, uint32 *punOut )
{
	RegPath_t path;
	if ( !path.BParse( pchPath ) )
		return false;

	uint32 unValue = 0;
	const bool bSuccess = pRegistry->BGetValueUint( path.m_eRoot, path.m_rgchKey, path.m_rgchValueName, &unValue );
	*punOut = bSuccess ? unValue : 0;
	return bSuccess;
}
