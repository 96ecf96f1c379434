#pragma once

// Keeps a server list from flooding the user's line, which would also falsify the pings. A query must pass three limits:
//
//	the window    how many queries may be outstanding; it grows by one each frame
//	the rate      bytes a second, over periods of a tenth of a second
//	the budget    queries a second; a second's worth can be saved up

class CQueryPacer
{
public:
	// The rate is in bytes a second. Without a positive number of pings, the budget follows from the rate.
	CQueryPacer( double flRate, double flPingsPerMinute );

	// With the user's settings, or a cyber cafe's.
	static CQueryPacer FromRegistry();

	int GetWindow() const { return m_cWindow; }
	void GrowWindow() { m_cWindow += m_cWindow < m_cMaxOutstanding; }
	void ResetWindow() { m_cWindow = 1; }

	// Whether rate and budget allow a query at this time, in seconds. Call CountQuery if one is then sent.
	[[nodiscard]] bool BMaySend( double flNow );
	void CountQuery();

private:
	const double m_flRate;
	const double m_flPingBudget;
	const int m_cMaxOutstanding;

	int m_cWindow = 1;
	double m_flPeriodStart = 0;
	double m_flBytesThisPeriod = 0;
	double m_flPingTokens = 0;
};
