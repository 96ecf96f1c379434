#pragma once

#include "recording/iclientremotestorage.h"

#include <map>

// Cloud storage that keeps whole files in memory. Its other methods record.
class CMemoryStorage final : public CRecordingIClientRemoteStorage
{
public:
	using CRecordingIClientRemoteStorage::CRecordingIClientRemoteStorage;

	EResult FileWrite( AppId_t, ERemoteStorageFileRoot, const char *pchFile, const void *pvData, int32 cubData ) override
	{
		m_mapFiles[pchFile].assign( static_cast< const char * >( pvData ), cubData );
		return k_EResultOK;
	}

	int32 FileRead( AppId_t, ERemoteStorageFileRoot, const char *pchFile, void *pvData, int32 cubData ) override
	{
		return int32( m_mapFiles[pchFile].copy( static_cast< char * >( pvData ), cubData ) );
	}

private:
	std::map< std::string, std::string > m_mapFiles;
};
