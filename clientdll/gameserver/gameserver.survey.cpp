// The hardware survey, which the service may ask of a game server at any time. It travels as a usage event.

#include "clientdll/gameserver/gameserver.internal.h"
#include "core0/system.h"
#include "core1/KeyValues.h"
#include "core1/checksum_crc.h"

static constexpr int32 k_eUsageEventSurvey = 2;
static constexpr int k_nSurveyVersion = 2;

// Lets the service count several servers on one machine once.
static uint64 MachineIDFromAddresses( uint32 unIPPublic, uint32 unIPLocal )
{
	// The mask clears the top bit, so the id stays positive even where it is read as a signed
	// number. Ports play no part: servers with the same two addresses get the same id.
	const uint64 ulHigh = CRC32_ProcessSingleBuffer( &unIPLocal, sizeof( unIPLocal ) ) & INT32_MAX;
	return ulHigh << 32 | CRC32_ProcessSingleBuffer( &unIPPublic, sizeof( unIPPublic ) );
}

static void DescribeProcessor( KeyValues &survey )
{
	const CPUInformation_t &cpu = GetCPUInformation();
	survey.SetString( "CPUVendor", cpu.m_rgchVendor );
	// Sent in whole megahertz: 3,400,000,000 Hz becomes 3400.
	survey.SetInt( "CPUSpeed", cpu.m_nSpeedHz / 1'000'000 );
	survey.SetInt( "PhysicalProcessors", cpu.m_cPhysicalProcessors );
	survey.SetInt( "LogicalProcessors", cpu.m_cLogicalProcessors );
	// 1 if there are more logical than physical processors, such as 8 on 4; otherwise 0.
	survey.SetInt( "HyperThreading", cpu.m_cLogicalProcessors > cpu.m_cPhysicalProcessors );
	survey.SetInt( "FCMOV", cpu.m_bFCMOV );
	survey.SetInt( "SSE2", cpu.m_bSSE2 );
	survey.SetInt( "SSE3", cpu.m_bSSE3 );
	survey.SetInt( "SSE4", cpu.m_bSSSE3 );
	survey.SetInt( "SSE41", cpu.m_bSSE41 );
	survey.SetInt( "SSE42", cpu.m_bSSE42 );
	survey.SetInt( "SSE4a", cpu.m_bSSE4a );
}

static void DescribeSystem( KeyValues &survey )
{
	survey.SetInt( "TotalRAM", GetInstalledRAM() );
	survey.SetInt( "FreeRAM", GetAvailableRAM() );
	survey.SetString( "OSVersion", GetNameFromOSType( GetOSType() ) );
	survey.SetInt( "Is64BitOS", Is64BitOS() );
	survey.SetInt( "OSType", GetOSType() );
	// The key is left out altogether if the system gives no details.
	if ( char rgchDetails[1024]; GetOSDetailString( rgchDetails, sizeof( rgchDetails ) ) )
		survey.SetString( "OSDetails", rgchDetails );
	survey.SetString( "CRTVersion", GetCRunTimeVersion() );
}

// Runs when s_hardwareSurvey receives the service's request, and builds the whole answer from the
// current state of machine and server.
void CGameServer::SendHardwareSurvey()
{
	const uint32 unIPLocal = GetCMInterface().GetLocalIP();
	const char *pchCountry = GTavokEngine().GetIPCountry();

	KeyValues survey( "SurveyData" );
	survey.SetString( "SurveyType", "HardwareSurveyGS" );
	survey.SetInt( "version", k_nSurveyVersion );
	survey.SetUint64( "machineid", MachineIDFromAddresses( GetPublicIP(), unIPLocal ) );
	// Two letters packed with the first in the low byte: "US" becomes 0x5355. An unknown country
	// is 0. The casts keep a character above 127 from spreading its sign over the upper bits.
	survey.SetInt( "country", pchCountry[0] ? uint8( pchCountry[0] ) | uint8( pchCountry[1] ) << 8 : 0 );
	DescribeProcessor( survey );
	DescribeSystem( survey );
	survey.SetInt( "appid", m_properties.m_nAppID );
	survey.SetString( "gamedir", m_properties.m_szModDir );
	survey.SetInt( "IsBehindNAT", GetPublicIP() != unIPLocal );

	CUtlBuffer buf;
	// TellPut is the number of bytes written. If the survey cannot be written, nothing is sent.
	if ( survey.WriteAsBinary( buf ) )
		TrackTavokUsageEvent( k_eUsageEventSurvey, buf.Base(), buf.TellPut() );
}
