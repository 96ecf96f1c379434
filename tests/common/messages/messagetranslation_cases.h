#pragma once

// Old struct messages as Python packs them, and what each becomes. They are the fuzzer's samples too.

#include "common/messages/messagetranslation.h"
#include "tests/support/packets.h"

#include "tavokmessages_clientserver.pb.h"

struct Converted_t
{
	bool m_bResult;
	std::unique_ptr< IProtoBufMsg > m_pMsg;
};

template < class T >
Converted_t ConvertWith( bool ( *pfnConvert )( IMsgNetPacket *, CProtoBufMsg< T > & ), IMsgNetPacket *pPacket )
{
	auto pMsg = std::make_unique< CProtoBufMsg< T > >();
	const bool bResult = pfnConvert( pPacket, *pMsg );
	return { bResult, std::move( pMsg ) };
}

template < auto pfnConvert >
Converted_t Convert( IMsgNetPacket *pPacket )
{
	return ConvertWith( pfnConvert, pPacket );
}

inline bool BConvertStatsWithCRC99( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientStoreUserStats2 > &msgOut )
{
	return BConvertMsgClientStoreUserStats( pPacket, msgOut, 99 );
}

struct TranslationCase_t
{
	Converted_t ( *m_pfnConvert )( IMsgNetPacket * );
	uint32 m_nEMsg;
	const char *m_pchOldBody;
	const char *m_pchNewBody;
	const char *m_pchRemarks = "";  // a changed header, a refusal, then dumps and reports in their order
};

// clang-format off
inline constexpr TranslationCase_t k_rgTranslationCases[] = {
	// Sessions and accounts.
	{ Convert< BConvertMsgClientLoggedOff >, 757, "pack( 'i8x', -70001 )", "eresult: -70001" },
	{ Convert< BConvertMsgClientNewLoginKeyAccepted >, 5464, "pack( 'I', 70001 )", "unique_id: 70001" },
	{ Convert< BConvertMsgClientDeregisterWithServer >, 5511, "pack( 'II', 70001, 70002 )", "eservertype: 70001 app_id: 70002" },
	{ Convert< BConvertMsgClientRequestForgottenPasswordEmail >, 5401, R"(b'?ann\0secret\0')", R"(account_name: "ann")" },
	{ Convert< BConvertMsgClientRequestForgottenPasswordEmail >, 5461, "b'?'", "" },
	{ Convert< BConvertMsgClientRequestForgottenPasswordEmail >, 5461, R"(b'?' + b'a' * 644 + b'\0')", "", "dump" },
	{ Convert< BConvertMsgClientConnectionStats >, 710,
		"pack( '6I18Q4I', *range( 70000, 70006 ), *range( 5000000000, 5000000018 ), *range( 80000, 80004 ) )",
		"stats_logon { connect_attempts: 70000 connect_successes: 70001 connect_failures: 70002 connections_dropped: "
		"70003 } stats_vconn { connections_udp: 70004 connections_tcp: 70005 stats_udp { pkts_sent: 5000000000 "
		"bytes_sent: 5000000001 pkts_recv: 5000000002 pkts_processed: 5000000003 bytes_recv: 5000000004 } "
		"pkts_abandoned: 5000000005 conn_req_received: 5000000006 pkts_resent: 5000000007 msgs_sent: 5000000008 "
		"msgs_sent_failed: 5000000009 msgs_recv: 5000000010 datagrams_sent: 5000000011 datagrams_recv: 5000000012 "
		"bad_pkts_recv: 5000000013 unknown_conn_pkts_recv: 5000000014 missed_pkts_recv: 5000000015 dup_pkts_recv: "
		"5000000016 failed_connect_challenges: 5000000017 micro_sec_avg_latency: 80000 micro_sec_min_latency: 80001 "
		"micro_sec_max_latency: 80002 mem_pool_msg_in_use: 80003 }" },

	// Logon requests: anonymous, then with a ticket.
	{ Convert< CAM::BConvertDeprecatedLogonMsg >, 702,
		"logon( 0 ) + u32( 2 ) + b'tk'",
		"protocol_version: 65536 obfustucated_private_ip: 70002 public_ip: 70003 client_supplied_tavok_id: 5000000000 "
		"was_converted_deprecated_msg: true",
		"id 5514" },
	{ Convert< CAM::BConvertDeprecatedLogonMsg >, 5409,
		"logon( 0 ) + pack( '8x64s20sI4xIIxB', b'ann', b'p' * 20, 70004, 70005, 70006, 207 )",
		"protocol_version: 65536 obfustucated_private_ip: 70002 cell_id: 70005 client_package_version: 70004 "
		"client_os_type: 70006 public_ip: 70003 qos_level: 207 client_supplied_tavok_id: 5000000000 password: "
		R"("pppppppppppppppppppp" was_converted_deprecated_msg: true anon_user_target_account_name: "ann")",
		"id 5514" },
	{ Convert< CAM::BConvertDeprecatedLogonMsg >, 701,
		"logon( 0 ) + u32( 99 ) + b'tk'",
		"protocol_version: 65536 obfustucated_private_ip: 70002 public_ip: 70003 client_supplied_tavok_id: 5000000000 "
		R"(tavok2_auth_ticket: "tk" was_converted_deprecated_msg: true)",
		"id 5514" },
	{ Convert< CAM::BConvertDeprecatedLogonMsg >, 731,
		R"(logon( 0 ) + u32( 2 ) + b'tka@b\0.....en\0' + u32( 70004 ))",
		R"(protocol_version: 65536 obfustucated_private_ip: 70002 client_package_version: 70004 client_language: "en" )"
		R"(public_ip: 70003 client_supplied_tavok_id: 5000000000 tavok2_auth_ticket: "tk" email_address: "a@b" )"
		"was_converted_deprecated_msg: true",
		"id 5514" },
	{ Convert< CAM::BConvertDeprecatedLogonMsg >, 701,
		"logon( 0 ) + u32( 2 ) + b'tk' + b'.....' + u32( 70004 ) + bytes( 391 )",
		"protocol_version: 65536 obfustucated_private_ip: 70002 client_package_version: 70004 public_ip: 70003 "
		R"(client_supplied_tavok_id: 5000000000 tavok2_auth_ticket: "tk" was_converted_deprecated_msg: true)",
		"id 5514 | Bogus user email address length (400) | Bogus user language length (395) in logon packet." },

	// With credentials, whose trailer depends on the minor version.
	{ Convert< CAM::BConvertDeprecatedLogonMsg >, 803,
		R"(credentials( 26, b'pw' ) + b'tka@b\0en\0' + pack( 'II', 70004, 1 ) + b'\0m\0\x08\x08' + pack( '4IB', 1, 70005, )"
		R"(70006, 70007, 2 ) + b'key\0\0' + u32( 70008 ))",
		"protocol_version: 65562 obfustucated_private_ip: 70002 cell_id: 70006 last_session_id: 70007 "
		R"(client_package_version: 70005 client_language: "en" client_os_type: 70008 should_remember_password: true )"
		R"(public_ip: 70003 qos_level: 70009 client_supplied_tavok_id: 5000000000 machine_id: "\000m\000\010\010" )"
		R"(tavok2_auth_ticket: "tk" email_address: "a@b" rtime32_account_creation: 70004 account_name: "ann" password: )"
		R"("pw" login_key: "key" was_converted_deprecated_msg: true)",
		"id 5514" },
	{ Convert< CAM::BConvertDeprecatedLogonMsg >, 5465,
		R"(credentials( 26, b'key' ) + b'tka@b\0en\0' + pack( '12xIIBI', 70006, 70007, 0, 70008 ))",
		"protocol_version: 65562 obfustucated_private_ip: 70002 cell_id: 70006 last_session_id: 70007 client_language: "
		R"("en" client_os_type: 70008 should_remember_password: false public_ip: 70003 qos_level: 70009 )"
		R"(client_supplied_tavok_id: 5000000000 tavok2_auth_ticket: "tk" email_address: "a@b" account_name: "ann" )"
		R"(login_key: "key" was_converted_deprecated_msg: true)",
		"id 5514" },
	{ Convert< CAM::BConvertDeprecatedLogonMsg >, 5465,
		R"(credentials( 25, b'' ) + b'tka@b\0en\0' + pack( '12xIIBI', 70006, 70007, 0, 70008 ))",
		"protocol_version: 65561 obfustucated_private_ip: 70002 cell_id: 70006 last_session_id: 70007 client_language: "
		R"("en" should_remember_password: false public_ip: 70003 qos_level: 70009 client_supplied_tavok_id: 5000000000 )"
		R"(tavok2_auth_ticket: "tk" email_address: "a@b" account_name: "ann" was_converted_deprecated_msg: true)",
		"id 5514" },
	{ Convert< CAM::BConvertDeprecatedLogonMsg >, 803,
		R"(credentials( 18, b'' ) + b'tka@b\0en\0' + pack( '12xIB', 70006, 1 ) + b'\0long\0')",
		R"(protocol_version: 65554 obfustucated_private_ip: 70002 cell_id: 70006 client_language: "en" )"
		"should_remember_password: true public_ip: 70003 qos_level: 70009 client_supplied_tavok_id: 5000000000 "
		R"(tavok2_auth_ticket: "tk" email_address: "a@b" account_name: "ann" password: "long" )"
		"was_converted_deprecated_msg: true",
		"id 5514" },
	{ Convert< CAM::BConvertDeprecatedLogonMsg >, 803,
		R"(credentials( 17, b'pw' ) + b'tka@b\0en\0' + pack( '8xIB', 70005, 1 ) + b'\0long\0')",
		R"(protocol_version: 65553 obfustucated_private_ip: 70002 client_package_version: 70005 client_language: "en" )"
		"should_remember_password: true public_ip: 70003 qos_level: 70009 client_supplied_tavok_id: 5000000000 "
		R"(tavok2_auth_ticket: "tk" email_address: "a@b" account_name: "ann" password: "long" )"
		"was_converted_deprecated_msg: true",
		"id 5514 | Account [U:1:5] ann invalid double password in logon message, protocol 11, cch1=2 cch2=4" },
	{ Convert< CAM::BConvertDeprecatedLogonMsg >, 803,
		R"(credentials( 17, b'' ) + b'tka@b\0en\0' + pack( '8xIB', 70005, 1 ) + b'cut')",
		R"(protocol_version: 65553 obfustucated_private_ip: 70002 client_package_version: 70005 client_language: "en" )"
		"should_remember_password: true public_ip: 70003 qos_level: 70009 client_supplied_tavok_id: 5000000000 "
		R"(tavok2_auth_ticket: "tk" email_address: "a@b" account_name: "ann" was_converted_deprecated_msg: true)",
		"id 5514 | dump | clientMsg.BReadStr( rgchLoginKey, sizeof( rgchLoginKey ) ) | dump | clientMsg.BReadStr( "
		"rgchBuf, sizeof(rgchBuf) )" },
	{ Convert< CAM::BConvertDeprecatedLogonMsg >, 803,
		R"(credentials( 26, b'' ) + b'tka@b\0')",
		"protocol_version: 65562 obfustucated_private_ip: 70002 public_ip: 70003 qos_level: 70009 "
		R"(client_supplied_tavok_id: 5000000000 tavok2_auth_ticket: "tk" email_address: "a@b" account_name: "ann" )"
		"was_converted_deprecated_msg: true",
		"id 5514 | clientMsg.CubReadRemaining() >= 1 | dump" },

	// Friends and chat.
	{ Convert< BConvertMsgClientRemoveFriend >, 714, "pack( 'Q', 5000000001 )", "friendid: 5000000001" },
	{ Convert< BConvertMsgClientAddFriend2 >, 791,
		R"(pack( 'QQ', 5000000000, 5000000002 ) + b'ann\0')",
		R"(tavokid_to_add: 5000000002 accountname_or_email_to_add: "ann")",
		"job 5000000000" },
	{ Convert< BConvertMsgClientAddFriend2 >, 791, "pack( 'QQ', 11, 5000000002 )", "tavokid_to_add: 5000000002" },
	{ Convert< BConvertMsgClientFriendMsg >, 718,
		R"(pack( 'Qi', 5000000001, -70002 ) + b'hi\0')",
		R"(tavokid: 5000000001 chat_entry_type: -70002 message: "hi")" },
	{ Convert< BConvertMsgClientFriendMsg >, 718,
		R"(pack( 'Qi', 5000000001, -70002 ) + b'a' * 12288 + b'\0')",
		R"(tavokid: 5000000001 chat_entry_type: -70002 message: "")",
		"dump" },
	{ Convert< BConvertMsgClientChatInvite >, 800,
		R"(pack( 'QQQiQ', 5000000001, 5000000002, 5000000003, -70004, 5000000005 ) + b'room\0' + pack( 'Q', 5000000000 ))",
		"tavok_id_invited: 5000000001 tavok_id_chat: 5000000002 tavok_id_patron: 5000000003 chatroom_type: -70004 "
		R"(tavok_id_friend_chat: 5000000005 chat_name: "room" game_id: 5000000000)" },
	{ Convert< BConvertMsgClientChatInvite >, 800,
		R"(pack( 'QQQiQ', 5000000001, 5000000002, 5000000003, -70004, 5000000005 ) + b'room\0....')",
		"tavok_id_invited: 5000000001 tavok_id_chat: 5000000002 tavok_id_patron: 5000000003 chatroom_type: -70004 "
		R"(tavok_id_friend_chat: 5000000005 chat_name: "room" game_id: 0)",
		"dump" },
	{ Convert< BConvertMsgClientRequestFriendData >, 815,
		"pack( 'Ii', 70001, 1 ) + pack( 'QQ', 5000000000, 2 )",
		"persona_state_requested: 70001 friends: 5000000000" },
	{ Convert< BConvertMsgClientRequestFriendData >, 815,
		"pack( 'Ii', 70001, 3 ) + pack( 'QQ', 1, 2 )",
		"persona_state_requested: 70001 friends: 1 friends: 2",
		"dump | Received bad MsgClientRequestFriendData_t msg from [U:1:5]" },
	{ Convert< BConvertMsgClientChangeStatus >, 716,
		R"(pack( 'B', 201 ) + b'ann\0\2')",
		R"(persona_state: 201 player_name: "ann" is_auto_generated_name: true)" },
	{ Convert< BConvertMsgClientChangeStatus >, 716,
		"pack( 'B', 201 )",
		R"(persona_state: 201 player_name: "" is_auto_generated_name: false)",
		"dump" },

	// Lobbies.
	{ Convert< BConvertMsgClientMMSCreateLobby >, 6601,
		R"(pack( 'I8xiiiIII', 70001, -70003, -70004, -70005, 70006, 70007, 4 ) + b'metaann\0')",
		"app_id: 70001 max_members: -70003 lobby_type: -70004 lobby_flags: -70005 cell_id: 70006 public_ip: 70007 "
		R"(metadata: "meta" persona_name_owner: "ann")" },
	{ Convert< BConvertMsgClientMMSJoinLobby >, 6603,
		R"(pack( 'IQ', 70001, 5000000002 ) + b'ann\0')",
		R"(app_id: 70001 tavok_id_lobby: 5000000002 persona_name: "ann")" },
	{ Convert< BConvertMsgClientMMSLeaveLobby >, 6605,
		"pack( 'IQ', 70001, 5000000002 )",
		"app_id: 70001 tavok_id_lobby: 5000000002" },
	{ Convert< BConvertMsgClientMMSGetLobbyList >, 6607,
		R"(pack( 'I8xiiII', 70001, -70003, 2, 70005, 70006 ) + b'k\0v\0' + pack( 'ii', -2, 70000 ))",
		R"(app_id: 70001 num_lobbies_requested: -70003 cell_id: 70005 public_ip: 70006 filters { key: "k" value: "v" )"
		R"(comparision: -2 filter_type: 70000 } filters { key: "" value: "" comparision: 0 filter_type: 0 })",
		"dump" },
	{ Convert< BConvertMsgClientMMSSetLobbyData >, 6609,
		"pack( 'IQQiiii', 70001, 5000000002, 5000000003, -70004, -70005, -70006, -1 ) + b'meta'",
		"app_id: 70001 tavok_id_lobby: 5000000002 tavok_id_member: 5000000003 max_members: -70004 lobby_type: -70005 "
		R"(lobby_flags: -70006 metadata: "meta")" },
	{ Convert< BConvertMsgClientMMSGetLobbyData >, 6611,
		"pack( 'IQ', 70001, 5000000002 )",
		"app_id: 70001 tavok_id_lobby: 5000000002" },
	{ Convert< BConvertMsgClientMMSSendLobbyChatMsg >, 6613,
		"pack( 'IQQI', 70001, 5000000002, 5000000003, 2 ) + b'hi!'",
		R"(app_id: 70001 tavok_id_lobby: 5000000002 tavok_id_target: 5000000003 lobby_message: "hi")" },
	{ Convert< BConvertMsgClientMMSSetLobbyOwner >, 6615,
		"pack( 'IQQ', 70001, 5000000002, 5000000003 )",
		"app_id: 70001 tavok_id_lobby: 5000000002 tavok_id_new_owner: 5000000003" },
	{ Convert< BConvertMsgClientMMSSetLobbyGameServer >, 6617,
		"pack( 'IQIHQ', 70001, 5000000002, 70003, 40004, 5000000005 )",
		"app_id: 70001 tavok_id_lobby: 5000000002 game_server_ip: 70003 game_server_port: 40004 game_server_tavok_id: "
		"5000000005" },
	{ Convert< BConvertMsgClientMMSInviteToLobby >, 6621,
		"pack( 'IQQ', 70001, 5000000002, 5000000003 )",
		"app_id: 70001 tavok_id_lobby: 5000000002 tavok_id_user_invited: 5000000003" },

	// Leaderboards and statistics.
	{ Convert< BConvertMsgClientLBSSetScore >, 5414,
		"pack( 'IiiI', 70001, -70002, -70003, 2 ) + b'ab' + u32( 2 )",
		R"(app_id: 70001 leaderboard_id: -70002 score: -70003 details: "ab" upload_score_method: 2)" },
	{ Convert< BConvertMsgClientLBSSetScore >, 5414,
		"pack( 'IiiI', 70001, -70002, -70003, 2 ) + b'ab'",
		R"(app_id: 70001 leaderboard_id: -70002 score: -70003 details: "ab" upload_score_method: 1)" },
	{ Convert< BConvertMsgClientLBSFindOrCreateLB >, 5416,
		R"(pack( 'IiiB', 70001, -70002, -70003, 2 ) + b'top\0')",
		"app_id: 70001 leaderboard_sort_method: -70002 leaderboard_display_type: -70003 create_if_not_found: true "
		R"(leaderboard_name: "top")" },
	{ Convert< BConvertMsgClientLBSGetLBEntries >, 5418,
		"pack( 'Iiiii', 70001, -70002, -70003, -70004, -70005 )",
		"app_id: 70001 leaderboard_id: -70002 range_start: -70003 range_end: -70004 leaderboard_data_request: -70005" },
	{ Convert< BConvertMsgClientGetUserStats >, 818,
		"pack( 'QIi', 5000000001, 70002, -70003 ) + pack( 'Q', 5000000000 )",
		"game_id: 5000000001 crc_stats: 70002 schema_local_version: -70003 tavok_id_for_user: 5000000000" },
	{ Convert< BConvertMsgClientGetUserStats >, 818,
		"pack( 'QIi', 5000000001, 70002, -70003 ) + bytes( 7 )",
		"game_id: 5000000001 crc_stats: 70002 schema_local_version: -70003" },
	{ Convert< BConvertMsgClientStat2 >, 5482,
		"u32( 9 ) + pack( 'BHq4I', 5, 40000, -5000000000, 1, 2, 3, 4 ) + pack( 'BHqI', 2, 5, 6, 7 ) + pack( 'BH', 0, 8 )",
		"stat_detail { client_stat: 40000 ll_value: -5000000000 time_of_day: 1 cell_id: 2 depot_id: 3 app_id: 4 } "
		"stat_detail { client_stat: 5 ll_value: 6 time_of_day: 7 } stat_detail { client_stat: 8 }",
		"dump" },
	{ Convert< BConvertStatsWithCRC99 >, 820,
		"pack( 'QiHIHIB', 5000000000, 2, 40000, 70000, 3, 4, 1 )",
		"game_id: 5000000000 settor_tavok_id: 76561197960265733 settee_tavok_id: 76561197960265733 crc_stats: 99 "
		"explicit_reset: true stats { stat_id: 40000 stat_value: 70000 } stats { stat_id: 3 stat_value: 4 }",
		"id 5466" },
	{ Convert< BConvertStatsWithCRC99 >, 820,
		"pack( 'QiHIHIB', 5000000000, 0x2AAAAAAB, 1, 2, 3, 4, 1 )",
		"game_id: 5000000000 settor_tavok_id: 76561197960265733 settee_tavok_id: 76561197960265733 crc_stats: 99 "
		"explicit_reset: false",
		"id 5466" },
	{ Convert< BConvertStatsWithCRC99 >, 5466,
		"pack( 'QQQIBi', 5000000001, 5000000002, 5000000003, 70004, 1, 2 ) + pack( 'HIH', 1, 2, 3 )",
		"game_id: 5000000001 settor_tavok_id: 5000000002 settee_tavok_id: 5000000003 crc_stats: 70004 explicit_reset: "
		"true stats { stat_id: 1 stat_value: 2 }",
		"dump | Corrupted Stats block from Client: MsgClientStoreUserStats_Deprecated_t" },
	{ Convert< BConvertStatsWithCRC99 >, 821, "bytes( 40 )", "", "no header" },

	// Game servers and games.
	{ Convert< BConvertMsgGSUserPlaying3 >, 777,
		"pack( 'QII', 5000000001, 70002, 2 ) + b'tk!'",
		R"(tavok_id: 5000000001 public_ip: 70002 token: "tk")",
		"id 905" },
	{ Convert< BConvertMsgGSUserPlaying3 >, 905,
		"pack( 'QII', 5000000001, 70002, 3 ) + b'tk'",
		"tavok_id: 5000000001 public_ip: 70002" },
	{ Convert< BConvertMsgGSDisconnectNotice >, 777, "pack( 'Q', 5000000001 )", "tavok_id: 5000000001", "id 901" },
	{ Convert< BConvertMsgGSServerType >, 908,
		R"(pack( 'IIIH', 70001, 70002, 70003, 40004 ) + b'dir\0v1\0' + pack( 'H', 40000 ))",
		R"(app_id_served: 70001 flags: 70002 game_ip_address: 70003 game_port: 40004 game_dir: "dir" game_version: "v1" )"
		"game_query_port: 40000" },
	{ Convert< BConvertMsgGSServerType >, 908,
		R"(pack( 'IIIH', 70001, 70002, 70003, 40004 ) + b'dir\0')",
		R"(app_id_served: 70001 flags: 70002 game_ip_address: 70003 game_port: 40004 game_dir: "dir")" },
	{ Convert< BConvertMsgGSPlayerList >, 909,
		"u32( 3 ) + pack( 'QII2sQIIQII', 5000000000, 70000, 2, b'tk', 3, 4, 0, 5, 6, 1 )",
		R"(players { tavok_id: 5000000000 public_ip: 70000 token: "tk" } players { tavok_id: 3 public_ip: 4 })" },
	{ Convert< BConvertMsgClientGamesPlayed >, 742,
		R"(pack( 'iQQIHH', 2, 5000000000, 5000000001, 70000, 40000, 256 ) + u32( 2 ) + b'tkinfo\0')",
		"games_played { tavok_id_gs: 5000000000 game_id: 5000000001 game_ip_address: 70000 game_port: 40000 is_secure: "
		R"(true token: "tk" game_extra_info: "info" process_id: 0 })",
		"dump" },
	{ Convert< BConvertMsgClientGamesPlayed >, 715,
		R"(pack( 'iQQIHH', 1, 5000000000, 5000000001, 70000, 40000, 0 ) + pack( 'Ii', 70001, -1 ) + b'\0')",
		"games_played { tavok_id_gs: 5000000000 game_id: 5000000001 game_ip_address: 70000 game_port: 40000 is_secure: "
		R"(false game_extra_info: "" process_id: 70001 })",
		"id 742" },
	{ Convert< BConvertMsgClientGamesPlayed >, 5410,
		"pack( 'iQQIHH', 1, 5000000000, 5000000001, 70000, 40000, 0 ) + pack( 'IixI', 7, 0, 4 ) + b'blob'",
		"games_played { tavok_id_gs: 5000000000 game_id: 5000000001 game_ip_address: 70000 game_port: 40000 is_secure: "
		R"(false game_extra_info: "" game_data_blob: "blob" process_id: 7 })",
		"id 742" },
	{ Convert< BConvertMsgClientGamesPlayed >, 5410,
		"pack( 'iQQIHH', 1, 5000000000, 5000000001, 70000, 40000, 0 ) + pack( 'IixI', 7, 0, 5 ) + b'blob'",
		"",
		"id 742" },
	{ Convert< BConvertMsgClientGamesPlayed >, 742,
		R"(pack( 'iQQIHH', 1, 5000000000, 5000000001, 70000, 40000, 0 ) + u32( 0 ) + b'a' * 64 + b'\0')",
		"",
		"dump" },
	{ Convert< BConvertMsgClientAuthList >, 5428,
		"pack( 'iI', 2, 70002 ) + pack( 'IIQQIII', 70001, 70002, 5000000003, 5000000004, 70005, 70006, 2 ) + b'tk' + "
		"bytes( 10 )",
		"tokens_left: 70002 tickets { estate: 70001 eresult: 70002 tavokid: 5000000003 gameid: 5000000004 h_tavok_pipe: "
		R"(70005 ticket_crc: 70006 ticket: "tk" })",
		"id 5432 | Bad MsgClientAuthList_Deprecated_t" },
	{ Convert< BConvertMsgClientAuthList >, 5432,
		"pack( 'iIII', 1, 70002, 70003, 70004 ) + pack( 'IIQQIII', 70001, 70002, 5000000003, 5000000004, 70005, 70006, 2 "
		") + b'tk'",
		"tokens_left: 70002 last_request_seq: 70003 last_request_seq_from_server: 70004 tickets { estate: 70001 eresult: "
		R"(70002 tavokid: 5000000003 gameid: 5000000004 h_tavok_pipe: 70005 ticket_crc: 70006 ticket: "tk" })" },
	{ Convert< BConvertMsgClientAuthList >, 5432,
		"pack( 'iIII', 1, 70002, 70003, 70004 ) + bytes( 40 )",
		"tokens_left: 70002 last_request_seq: 70003 last_request_seq_from_server: 70004",
		"Bad MsgClientAuthList2_Deprecated_t" },
	{ Convert< BConvertMsgClientAuthList >, 5575, "bytes( 40 )", "", "no header" },

	// Apps, depots and cloud files.
	{ Convert< BConvertMsgClientAppInfoRequest >, 840,
		"pack( '7I', 2, 70000, 0x10007, 1, 2, 3, 0x8000 )",
		"apps { app_id: 70000 section_flags: 65543 section_CRC: 1 section_CRC: 2 } apps { app_id: 3 section_flags: 32768 "
		"section_CRC: 0 }",
		"dump" },
	{ Convert< BConvertMsgClientAppInfoUpdate >, 866,
		"pack( 'IB', 70001, 2 )",
		"last_changenumber: 70001 send_changelist: true" },
	{ Convert< BConvertMsgClientGetDepotDecryptionKey >, 5438, "pack( 'I', 70001 )", "depot_id: 70001 app_id: 0" },
	{ Convert< BConvertMsgClientUFSLoginRequest >, 5213,
		"pack( 'QII', 5000000000, 3, 70000 )",
		"protocol_version: 29 am_session_token: 5000000000 apps: 70000 apps: 0 apps: 0",
		"dump" },
	{ Convert< BConvertMsgClientUFSUploadFileRequest >, 5202,
		R"(pack( '3I20sQ', 70001, 70002, 70003, b'twenty bytes of hash', 5000000000 ) + b'a.sav\0')",
		R"(app_id: 70001 file_size: 70002 raw_file_size: 70003 sha_file: "twenty bytes of hash" time_stamp: 5000000000 )"
		R"(file_name: "a.sav")" },
	{ Convert< BConvertMsgClientUFSFileChunk >, 5204,
		R"(b'twenty bytes of hash' + u32( 70000 ) + b'a\0b')",
		R"(sha_file: "twenty bytes of hash" file_start: 70000 data: "a\000b")" },
	{ Convert< BConvertMsgClientUFSDownloadRequest >, 5210,
		R"(pack( 'I', 70001 ) + b'a.sav\0')",
		R"(app_id: 70001 file_name: "a.sav")" },
	{ Convert< BConvertMsgClientUFSDeleteFileRequest >, 5219,
		R"(pack( 'I', 70001 ) + b'a.sav\0')",
		R"(app_id: 70001 file_name: "a.sav")" },
	{ Convert< BConvertMsgClientUFSDeleteFileRequest >, 5219, "pack( 'I', 70001 ) + b'a.s'", "app_id: 70001", "dump" },
	{ Convert< BConvertMsgClientUFSGetFileListForApp >, 5206,
		"pack( '3I', 2, 70001, 70002 )",
		"apps_to_query: 70001 apps_to_query: 70002" },
	{ Convert< BConvertMsgClientUFSGetFileListForApp >, 5206, "pack( '3I', 0x40000002, 1, 2 )", "", "refused" },

	// Peers and the game coordinator.
	{ Convert< BConvertMsgClientP2PConnectionInfo >, 5434,
		"pack( 'QQII', 5000000001, 5000000002, 70003, 9 ) + b'udp'",
		R"(tavok_id_dest: 5000000001 tavok_id_src: 5000000002 app_id: 70003 candidate: "udp")" },
	{ Convert< BConvertMsgClientP2PConnectionFailInfo >, 5435,
		"pack( 'QQII', 5000000001, 5000000002, 70003, 70004 )",
		"tavok_id_dest: 5000000001 tavok_id_src: 5000000002 app_id: 70003 ep2p_session_error: 70004" },
	{ Convert< BConvertMsgAMClientRelay >, 5452, "pack( 'II', 70001, 70002 )", R"(appid: 70001 msgtype: 70002 payload: "")" },
};
// clang-format on

// One for each case: from account [U:1:5] in session 14, from job 12 to job 11.
inline std::vector< std::string > TranslationCasePackets()
{
	std::string strList;
	for ( const TranslationCase_t &test : k_rgTranslationCases )
		strList += "client( " + std::to_string( test.m_nEMsg ) + ", " + test.m_pchOldBody + ", 11, 12, 0x0110000100000005, 14 ),";
	return PacketsFromPython( "[" + strList + "]" );
}
