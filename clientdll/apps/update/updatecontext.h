#pragma once

// What the stages of one update work on: the builds and the paths. The job changes it only between two stages, so the
// stages may read it from any thread.

#include "clientdll/apps/depotcollection.h"
#include "clientdll/content/iappupdatedepotsjob.h"
#include "public/core1/utlstring.h"
#include "core1/validate.h"

struct UpdateContext_t
{
	explicit UpdateContext_t( IAppUpdateDepotsJob &job ) : m_job( job ) {}

	bool BHasInstalledBuild() const { return !m_ActiveDepots.GetDepots().IsEmpty(); }

	void Validate( CValidator &validator, const char * )
	{
		ValidateOwned( m_ActiveDepots, m_TargetDepots, m_OtherApps, m_strInstallFolder, m_strStagingFolder, m_strTempFolder,
			m_strListOfAddedFiles );
	}

	IAppUpdateDepotsJob &m_job;

	CDepotCollection m_ActiveDepots;  // the build that is installed; empty in a first install
	CDepotCollection m_TargetDepots;  // the build to install

	CFilesOfOtherApps m_OtherApps;
	CUtlString m_strInstallFolder;
	CUtlString m_strStagingFolder;     // new files are written here, and stay until the commit
	CUtlString m_strTempFolder;        // receives the files that leave the install folder: replaced or obsolete
	CUtlString m_strListOfAddedFiles;  // by commits that were killed; it outlives the temp folder

	bool m_bResuming = false;  // the staging folder has files of an interrupted update; set before the plan is made
};

// Why a stage has failed. The job is cancelled with this.
struct UpdateFailure_t
{
	explicit operator bool() const { return m_eError != k_EAppUpdateErrorNoError; }

	EAppUpdateError m_eError = k_EAppUpdateErrorNoError;
	CUtlString m_strDetails = {};
};

PRINTF_FORMAT( 2, 3 ) inline UpdateFailure_t UpdateFailure( EAppUpdateError eError, const char *pchFormat, ... )
{
	UpdateFailure_t failure = { eError };
	va_list args;
	va_start( args, pchFormat );
	failure.m_strDetails.FormatV( pchFormat, args );
	va_end( args );
	return failure;
}
