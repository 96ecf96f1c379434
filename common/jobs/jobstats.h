#pragma once

// What the job manager counts about its jobs.

#include "core0/platform.h"

// Totals since the manager was made.
struct JobStats_t
{
	uint32 m_cJobsAtLastFrameFunc = 0;
	uint32 m_cJobsCompleted = 0;  // whether they ended or were deleted
	uint32 m_cJobsFailed = 0;
	uint64 m_cJobsTimedOut = 0;  // waits, of which one job can have several
	uint32 m_cJobsResumed = 0;

	// Of the lifetimes of completed jobs.
	double m_flSumJobMicroSec = 0.0;
	double m_flSumSqJobMicroSec = 0.0;
	uint64 m_usMaxJobMicroSec = 0;
};

// The jobs of one name: those that have ended, or in the table of running jobs those that live.
struct JobStatsBucket_t
{
	char m_rgchName[64] = {};
	uint64 m_cJobs = 0;
	uint64 m_usDurationSum = 0;
	uint64 m_cMultiTick = 0;         // that ran in a later frame than the one that made them
	uint64 m_cLocksAcquiredSum = 0;  // of living jobs, the locks held now
	uint64 m_cLockWaitsSum = 0;      // of living jobs, those that wait now

	// Of ended jobs only.
	uint64 m_cCyclesSum = 0;
	uint64 m_cCyclesMax = 0;
	uint64 m_cFailed = 0;
	uint64 m_cFlag2 = 0;  // that did not get a lock
	uint64 m_cLongRunning = 0;
	uint64 m_cTimeoutsNetMsg = 0;

	// Of living jobs only.
	uint64 m_cPausedNetMsg = 0;
	uint64 m_cPausedFileIO = 0;
	uint64 m_cPausedSleep = 0;
	uint64 m_cPausedWaitLock = 0;
	uint64 m_cPausedYield = 0;
	uint64 m_cPausedWorkItem = 0;
};

enum EJobProfileCommand : int
{
	k_EJobProfileCommandReportFlagged = 0,  // settles the flagged jobs, if there are any; clears unless profiling
	k_EJobProfileCommandStart = 1,          // from now on every job is entered, not only the flagged ones
	k_EJobProfileCommandStop = 2,
	k_EJobProfileCommandReport = 3,
	k_EJobProfileCommandClear = 4,
};

enum EJobProfileSortMode : int
{
	k_EJobProfileSortByName = 0,
	k_EJobProfileSortByCount = 1,   // largest first
	k_EJobProfileSortByCycles = 2,  // largest first
};
