#pragma once

// Callback records about the engine itself: pipes, asynchronous calls, the machine and the overlay.

#include "public/callbacks/callback.h"

#pragma pack( push, 4 )

// Queued by a pipe itself, under user 0.
struct IPCPipeFailure_t
{
	static constexpr int k_iCallback = 117;

	enum EFailureType : uint8
	{
		k_EFailureFlushedCallbackQueue = 0,  // the host did not poll for too long; callbacks were lost
		k_EFailurePipeFail = 1,              // the engine is gone or does not reply
	};
	EFailureType m_eFailureType = {};
};
static_assert( sizeof( IPCPipeFailure_t ) == 1 );

// IClientUtils::GetIPCountry has a new result.
struct IPCountry_t
{
	static constexpr int k_iCallback = 701;
	uint8 m_ubUnused = 0;
};
static_assert( sizeof( IPCountry_t ) == 1 );

// Sent once a minute while the battery has less than ten minutes left.
struct LowBatteryPower_t
{
	static constexpr int k_iCallback = 702;
	uint8 m_nMinutesBatteryLeft = 0;
};
static_assert( sizeof( LowBatteryPower_t ) == 1 );

// To the pipe that made an asynchronous call: its result can be fetched, once, with ITavokUtils::GetAPICallResult. The result is
// a record of this folder, whose comment names the call that it belongs to. After CreateLobby:
//
//	LobbyCreated_t created;
//	bool bFailed = false;
//	if ( pUtils->GetAPICallResult( hCall, &created, sizeof( created ), created.k_iCallback, &bFailed ) && !bFailed )
//		OnLobbyCreated( created.m_eResult, created.m_tavokIDLobby );
//
// It returns false while the call runs. bFailed is set if there is no such call, or if the id is wrong; the result is then lost.
struct TavokAPICallCompleted_t
{
	static constexpr int k_iCallback = 703;
	TavokAPICall_t m_hAsyncCall = 0;
};
static_assert( sizeof( TavokAPICallCompleted_t ) == 8 );

// To a running game: the client is about to exit, so the game should too.
struct TavokShutdown_t
{
	static constexpr int k_iCallback = 704;
	uint8 m_ubUnused = 0;
};
static_assert( sizeof( TavokShutdown_t ) == 1 );

// A game asks the TV-mode interface to show its on-screen keyboard.
struct ShowGamepadTextInput_t
{
	static constexpr int k_iCallback = 713;
	AppId_t m_nAppID = 0;
	HTavokPipe m_hPipe = 0;  // to be passed back to IClientUtils::GamepadTextInputClosed
	uint32 m_eInputMode = 0;
	uint32 m_eLineInputMode = 0;
	char m_szDescription[128] = {};
	uint32 m_unCharMax = 0;
};
static_assert( sizeof( ShowGamepadTextInput_t ) == 148 );

// To the game that asked for the on-screen keyboard: it has closed.
struct GamepadTextInputDismissed_t
{
	static constexpr int k_iCallback = 714;
	bool m_bSubmitted = false;
	uint8 m_rgubPadding[3] = {};
	uint32 m_unSubmittedText = 0;  // the length of the text
};
static_assert( sizeof( GamepadTextInputDismissed_t ) == 8 );

// A game process asks the TV-mode interface to draw its overlay.
struct AppLaunchVistrelOverlay_t
{
	static constexpr int k_iCallback = 1011;
	uint64 m_GameID = 0;
	uint64 m_nPid = 0;
	bool m_bCanShareSurfaces = false;
	uint8 m_rgubPadding[3] = {};
	uint32 m_unRequestValue = 0;  // passed on from the game's request
};
static_assert( sizeof( AppLaunchVistrelOverlay_t ) == 24 );
DESCRIBE_CALLBACK( AppLaunchVistrelOverlay_t, "AppLaunchVistrelOverlay", CALLBACK_FIELD( uint64, m_GameID ),
	CALLBACK_FIELD( uint64, m_nPid ), CALLBACK_FIELD( bool, m_bCanShareSurfaces ) );

// The engine has chosen another region of the content network.
struct CellIDChanged_t
{
	static constexpr int k_iCallback = 1603;
	CellID_t m_unCellID = 0;
};
static_assert( sizeof( CellIDChanged_t ) == 4 );

#pragma pack( pop )
