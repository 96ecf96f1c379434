#pragma once

// How the library's JPEG files are made. The work items touch only their own members and files. Each file is replaced
// whole, so a file that exists is complete.

#include "common/jobs/workitem.h"
#include "core1/utlbuffer.h"
#include "public/core1/utlstring.h"

// Writes a screenshot that has been encoded from a game's pixels. If only the thumbnail fails, the image stays.
class CWorkItemThreadedWriteScreenshot final : public CNamedWorkItem< "CWorkItemThreadedWriteScreenshot" >
{
public:
	// Encodes the image and the thumbnail. The pixels are only read, and are not needed afterwards.
	[[nodiscard]] bool BEncode( const void *pvRGB, int32 cubRGB, int32 nWidth, int32 nHeight );
	bool ThreadProcess( CWorkThread * ) override;

	CUtlString m_strImagePath;
	CUtlString m_strThumbnailPath;
	bool m_bSuccess = false;

private:
	CUtlBuffer m_bufImage;
	CUtlBuffer m_bufThumbnail;
};

// Makes the library's image and thumbnail from a game's files, unless they exist. A JPEG that fits is copied unchanged.
class CWorkItemThreadedEnsureScreenshotImported final : public CNamedWorkItem< "CWorkItemThreadedEnsureScreenshotImported" >
{
public:
	bool ThreadProcess( CWorkThread * ) override;

	CUtlString m_strExternalImagePath;
	CUtlString m_strImagePath;
	CUtlString m_strExternalThumbnailPath;  // may be empty
	CUtlString m_strThumbnailPath;

	bool m_bSuccess = false;
	int32 m_nWidth = 0;  // the size stays 0 if the library's image existed
	int32 m_nHeight = 0;

private:
	bool BMakeImage();
	bool BMakeThumbnailFromExternal() const;
	bool BMakeThumbnailFromImage() const;
	bool BFitsAsThumbnail( const CUtlBuffer &bufFile ) const;
	bool BWriteScaledThumbnail( const CUtlBuffer &bufFile, int nQuality ) const;
};

// Returns false unless the file is a JPEG. Only its header is judged.
bool BGetJpegFileSize( const char *pchPath, int32 *pnWidth, int32 *pnHeight );

// The filter for uploads: a JPEG of at most 10 MiB that decodes, with nothing after its end. If pvScreenshot is not NULL, it
// is a ScreenshotUploadData_t and receives the true width and height.
bool BValidateScreenshotJpeg( CUtlBuffer &bufFile, void *pvScreenshot );
