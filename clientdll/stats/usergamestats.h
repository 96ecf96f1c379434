#pragma once

// One user's values of one game, and what the service does not yet know of them. Each value goes through three states:
//
//	clean ── a game sets it ──> dirty ── a store sends it ──> pending ── the service confirms it ──> clean
//
// A pending value that is set again is dirty again. A stat that holds achievements also has such a state for each of its bits.
// So each achievement is announced once, and a change by the service does not overwrite the user's own changes. All of this is
// saved on disk.
//
// usergamestats.progress.cpp ties achievements to numeric stats. usergamestats.merge.cpp reconciles two sets of values.

#include "clientdll/stats/statsschema.h"
#include "public/servertime.h"

#include <array>
#include <bit>

// The id under which a client user's own values are filed, whichever account is logged on. It never leaves the component.
inline constexpr CTavokID k_TavokIDLocalUser( 0, 0, k_EUniverseInvalid, k_EAccountTypeIndividual );

// The unlock time of an achievement whose real time is not known: 2007-10-10 07:00 UTC. Every real time is later.
inline constexpr RTime32 k_rtUnlockTimeUnknown = 1191999600;

// By bit; 0 if the bit was never set.
using AchievementUnlockTimes_t = std::array< RTime32, k_cBitsPerStat >;

// The numbers are those of the cache file.
enum EStatState : int32
{
	k_EStatStateClean = 0,
	k_EStatStateDirty = 1,
	k_EStatStatePending = 2,
};

// While the service checks a password, the session has no account number yet. Until then it counts as a session of the account
// before, so that a logon does not interrupt a game.
inline bool BIsSessionOf( CTavokID tavokIDSession, CTavokID tavokIDAccount )
{
	return tavokIDSession.GetAccountID() == 0 || tavokIDSession.GetAccountID() == tavokIDAccount.GetAccountID();
}

// One stat's value. T is float for the float types, and int32 or uint32 for the others; uint32 also gives a float's bits.
class ClUserStat
{
public:
	ClUserStat( ClUserGameStats &owner, uint16 nStatID, const StatDefinition_t &definition );

	uint16 GetID() const { return m_nStatID; }
	ETavokUserStatType GetType() const { return m_definition.m_eType; }
	KeyValues *GetKV() const { return m_definition.m_pkvStat; }
	EStatState GetState() const { return m_eState; }

	template < class T >
	T GetValue() const
	{
		return std::bit_cast< T >( m_unValue );
	}
	bool BIsDefault() const { return BHasValue( GetDefault() ); }

	// Changes by the user. A value that differs makes the stat dirty.
	template < class T >
	void SetValue( T value )
	{
		if ( !BHasValue( std::bit_cast< uint32 >( value ) ) )
			ChangeValue( std::bit_cast< uint32 >( value ) );
	}
	void ResetToDefault() { SetValue( GetDefault() ); }

	// Achievements. With bForce, a bit that is set already is sent again. Clearing a bit keeps its unlock time.
	bool BGetBit( int32 nBit ) const { return m_unValue & MaskOfBit( nBit ); }
	void SetBit( int32 nBit, bool bForce );
	void ClearBit( int32 nBit );
	RTime32 GetUnlockTime( int32 nBit ) const;
	KeyValues *GetBitKV( int32 nBit ) const;  // NULL if the schema has no such achievement

	// Call this on a numeric stat. It unlocks the achievements whose goal the stat has reached, and never locks one again.
	void EvaluateProgressAchievements();

	// Call this on an achievement stat after the bit has changed. If the achievement follows a numeric stat, this sets that
	// stat to "max_val" (bit set) or "min_val" (bit cleared).
	void ApplyAchievementProgress( int32 nBit );

	// A store calls this for each stat that it sends. Makes the stat pending, and returns the achievement bits that are sent as
	// unlocked for the first time.
	uint32 MarkPending();

	// A store calls this for each value that has left. The service may then hold the value, even if no reply comes.
	void NoteSent( uint32 unValue );

	// Values from the service. SetConfirmedValue drops the user's changes. MergeServiceBits keeps the bits that the user has
	// changed, and returns the bits that it has unlocked.
	void SetConfirmedValue( uint32 unValue );
	uint32 MergeServiceBits( uint32 unValue );
	void SetServiceUnlockTimes( const AchievementUnlockTimes_t &times );
	void FillInUnknownUnlockTimes();

private:
	friend class ClUserGameStats;

	static uint32 MaskOfBit( int32 nBitID )
	{
		AssertOrReturn( nBitID >= 0 && nBitID < 32, 0 );
		return 1u << nBitID;
	}

	uint32 GetDefault() const;
	bool BEqual( uint32 unLeft, uint32 unRight ) const
	{
		return BIsFloatStatType( GetType() ) ? std::bit_cast< float >( unLeft ) == std::bit_cast< float >( unRight )
											 : unLeft == unRight;
	}
	bool BHasValue( uint32 unValue ) const { return BEqual( m_unValue, unValue ); }
	bool BHasChangesCountedFrom( uint32 unServiceValue ) const;
	void ChangeValue( uint32 unValue )
	{
		if ( m_eState == k_EStatStateClean )
			m_vecServiceValues.SetFromArray( &m_unValue, 1 );
		m_unValue = unValue;
		m_eState = k_EStatStateDirty;
	}

	void ReadFromKV( KeyValues &kvStat );
	void WriteToKV( KeyValues &kvStat ) const;
	void EvaluateProgress( const ProgressRef_t &ref );
	bool BCanDriveProgress( KeyValues &kvAchievement, const char *pchOperand ) const;
	int ScoreAgainst( const ClUserStat &fetched ) const;
	void MergeFrom( const ClUserStat &other, bool bOtherIsLocal );

	ClUserGameStats &m_owner;
	StatDefinition_t m_definition;
	const uint16 m_nStatID;
	uint32 m_unValue;
	EStatState m_eState = k_EStatStateClean;
	uint32 m_unDirtyBits = 0;
	uint32 m_unPendingBits = 0;

	// The values that the service may hold while this stat is dirty or pending: the last confirmed one and each that was sent
	// since then, the latest at the end. If the service has another value, somebody else has changed the stat.
	CCopyableUtlVector< uint32 > m_vecServiceValues;
};

class ClUserGameStats
{
public:
	// tavokIDAccount is the account that the values belong to, never k_TavokIDLocalUser.
	ClUserGameStats( const ClUserGameStatsSchema &schema, CTavokID tavokIDAccount )
		: m_schema( schema ), m_tavokIDAccount( tavokIDAccount )
	{}
	ClUserGameStats( const ClUserGameStats & ) = delete;

	const ClUserGameStatsSchema &GetSchema() const { return m_schema; }
	CTavokID GetAccount() const { return m_tavokIDAccount; }

	bool BBelongsTo( CTavokID tavokIDSession ) const { return BIsSessionOf( tavokIDSession, m_tavokIDAccount ); }

	// A stat gets its record, with the default value, on first use. Returns NULL if the schema has no such stat. The pointer
	// is valid until the schema is loaded again.
	ClUserStat *GetStat( uint16 nStatID )
	{
		ClUserStat *pStat = FindRecord( nStatID );
		return pStat ? pStat : AddRecord( nStatID );
	}

	// The records that exist, oldest first.
	const CUtlHashMap< uint32, std::unique_ptr< ClUserStat > > &GetRecords() const { return m_mapStats; }

	// Whether any record is dirty or pending.
	bool BHasLocalChanges() const;

	// The service has confirmed what was sent. Records that were changed again since then stay dirty.
	void ClearPending();

	// The stat of the achievement that was unlocked last and is still unlocked, or NULL.
	ClUserStat *FindLastUnlocked( int32 *pnBit );

	// Merges the user's own values, which may hold changes, with those just fetched. Achievements of both are kept; for
	// other stats the values that are further advanced win, unless the schema gives a stat a rule of its own. Returns true if
	// the result is in these values, and false if it is in the fetched ones.
	[[nodiscard]] bool BReconcileWith( ClUserGameStats &fetched );

	// For the values of a player on a game server. If a store of this player's changes was accepted, takes the values from
	// `fetched` but keeps the changes, and returns true. A changed number is kept only if the service still has one that it was
	// counted from: otherwise the player has gone on elsewhere. If no store was accepted, changes nothing and returns false: use
	// `fetched`.
	[[nodiscard]] bool BTakeValuesAround( ClUserGameStats &fetched );

	// The cache file's tree. Reading skips stats that the schema lacks; writing needs an empty root.
	void InitFromKV( KeyValues &kvRoot );
	void WriteToKV( KeyValues &kvRoot ) const;

	void RebindToSchema();  // for the schema, after it has been loaded again
	void Validate( CValidator &validator, const char *pchName );

	uint32 m_unCRC = 0;  // the service's checksum of the values that it last sent or confirmed
	CSTime m_stLastAccess;

	// From the start of a store until the service has confirmed it. For a game server's players also while a store is held back.
	bool m_bPendingChanges = false;
	CSTime m_stLastStore{ 0 };  // when the service last replied to a store; 0 if it never has

	// The jobs that were last started to send these values and to save them on disk. Both may have ended.
	JobID_t m_jobIDStore = k_GIDNil;
	JobID_t m_jobIDSave = k_GIDNil;

private:
	friend class ClUserStat;

	ClUserStat *FindRecord( uint16 nStatID ) const
	{
		const auto *ppStat = m_mapStats.FindElement( uint32( nStatID ) );
		return ppStat ? ppStat->get() : NULL;
	}
	ClUserStat *AddRecord( uint16 nStatID );
	AchievementUnlockTimes_t &GetAchievementTimes( uint16 nStatID ) { return m_mapAchievementTimes.FindOrInsert( nStatID ); }
	int ScoreAgainst( const ClUserGameStats &fetched ) const;
	void MergeFrom( const ClUserGameStats &other, bool bOtherIsLocal );

	const ClUserGameStatsSchema &m_schema;
	const CTavokID m_tavokIDAccount;
	CUtlHashMap< uint32, std::unique_ptr< ClUserStat > > m_mapStats;
	CUtlHashMap< uint32, AchievementUnlockTimes_t > m_mapAchievementTimes;
};
