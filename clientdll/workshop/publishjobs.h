#pragma once

// The API jobs that make a cloud file reachable by other users. Each first makes sure that the cloud has the file's current
// content, and uploads it if not. Start them with CBaseUser::StartAPIJob.
//
// An app id of 0 means the app of the calling pipe.

#include "clientdll/cloud/remotestoragenames.h"
#include "public/core1/utlvector.h"
#include "public/types/stringlist.h"

class CBaseAPIJob;
class CUser;

// What is published, and what an update changes.
struct PublishedFileProperties_t
{
	// NULL and an empty list leave the tags as they are.
	void SetTags( const TagList_t *pTags );
	void Validate( CValidator &validator, const char *pchName );

	CUtlString m_sFileName;
	CUtlString m_sPreviewFileName;
	CUtlString m_sTitle;
	CUtlString m_sDescription;
	CUtlString m_sURL;
	int32 m_nVisibility = 0;
	CUtlVector< CUtlString > m_vecTags;
};

struct PublishFileRequest_t : PublishedFileProperties_t
{
	static constexpr uint32 k_unFileTypeVideo = 4;

	AppId_t m_nConsumerAppID = 0;
	uint32 m_unFileType = 0;
	uint32 m_unVideoProvider = 0;
	CUtlString m_sVideoAccount;
	CUtlString m_sVideoIdentifier;
};

// Every member is sent; the service applies those whose flag is set. The change description needs no flag.
struct CRemoteStorageUpdatePublishedFileRequestInternal : PublishedFileProperties_t
{
	void Validate( CValidator &validator, const char *pchName );

	PublishedFileId_t m_nPublishedFileId = k_PublishedFileIdInvalid;
	AppId_t m_nAppID = 0;
	CUtlString m_sChangeDescription;
	bool m_bUpdateFile = false;
	bool m_bUpdatePreviewFile = false;
	bool m_bUpdateTitle = false;
	bool m_bUpdateDescription = false;
	bool m_bUpdateVisibility = false;
	bool m_bUpdateTags = false;
	bool m_bUpdateURL = false;
};

// Their results are ShareFileResult_t, PublishFileResult_t and UpdatePublishedFileResult_t.
CBaseAPIJob *NewAPIJobShareFile( CUser &user, AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile );
CBaseAPIJob *NewAPIJobPublishFile(
	CUser &user, AppId_t nAppID, ERemoteStorageFileRoot eRoot, const PublishFileRequest_t &request );
CBaseAPIJob *NewAPIJobUpdatePublishedFile(
	CUser &user, AppId_t nAppID, ERemoteStorageFileRoot eRoot, const CRemoteStorageUpdatePublishedFileRequestInternal &request );
