#pragma once

// All that ties the library to one deployment of the service: host names, keys and the like. The defaults
// are neutral, and their hosts lie on the reserved domain "example", which never resolves. The developer
// configuration file, "tavok_dev.cfg", sets the real ones at start:
//
//	@HostWebAPIPublic  "api.service.test:8080"
//
// No address or key stands anywhere else.

#include "core1/convar.h"

// Web hosts: a name, with a port where it is not the usual one. weburls.h says which serves a universe.
extern ConVar g_HostWebAPIPublic;
extern ConVar g_HostWebAPIBeta;
extern ConVar g_HostCommunityPublic;
extern ConVar g_HostCommunityBeta;
extern ConVar g_HostCommunityCDN;
extern ConVar g_HostMedia;
extern ConVar g_HostVideo;  // the outside service on whose watch pages published videos are shown
extern ConVar g_HostCDNTest;
extern ConVar g_HostStoreGraphics;
extern ConVar g_DomainInternal;

// The connection managers that a session tries until the service has sent a list of its own: "a.b.c.d" or
// "a.b.c.d:port", separated by ";". The defaults lie in the address block for documentation, where nothing answers.
extern ConVar g_CMListPublic;
extern ConVar g_CMListBeta;
extern ConVar g_CMListInternal;
extern ConVar g_CMListDev;

// The name of one more connection manager of the public universe, for when all others have failed. Empty for none.
extern ConVar g_HostCMPublic;

// A logon message carries the machine's private address XORed with this number, which the servers know.
extern ConVar g_PrivateIPMask;

// The RSA keys under which a session key is sent to a universe's servers: DER in hexadecimal. Empty for none.
extern ConVar g_PublicKeyUniversePublic;
extern ConVar g_PublicKeyUniverseBeta;
extern ConVar g_PublicKeyUniverseInternal;
extern ConVar g_PublicKeyUniverseDev;

// The RSA keys that sign a universe's depot manifests, in the same form. Without its key, every manifest is refused.
extern ConVar g_ManifestKeyUniversePublic;
extern ConVar g_ManifestKeyUniverseBeta;
extern ConVar g_ManifestKeyUniverseInternal;
extern ConVar g_ManifestKeyUniverseDev;

// One depot may hold chunks that are encrypted with a second key: its id, and the key as 64 hexadecimal digits.
extern ConVar g_FallbackDepotID;
extern ConVar g_FallbackDepotKey;

// Where games send their error reports: "a.b.c.d:port". Empty for nowhere.
extern ConVar g_AddressCSER;

// The directory servers of the older protocol, by which a client configuration file implies a universe: IP addresses,
// separated by semicolons.
extern ConVar g_DirectoryServersBeta;
extern ConVar g_DirectoryServersInternal;

// The PEM file of the authorities whose certificates HTTPS accepts.
extern ConVar g_TrustStorePath;

// A word that is masked in persona names beside the built-in ones. Empty for none.
extern ConVar g_ReservedPersonaWord;

// The numbers that scramble stored files: watermarked values of the configuration store, and queued usage events. A client
// cannot read files that were written with other numbers, so all installations must have the same. They are decimal, of 32
// bits.
extern ConVar g_WatermarkStep;
extern ConVar g_WatermarkTable;  // a list of 17
extern ConVar g_UsageEventFileMask;

// Ids of the service's catalogue that the client treats specially.
extern ConVar g_AppIDClient;         // the client itself, as an app with info and cloud files
extern ConVar g_AppIDsClientUI;      // a list: the client's own user interfaces
extern ConVar g_AppIDScreenshots;    // its cloud files are the user's screenshot library
extern ConVar g_AppIDClientLogs;     // its cloud files are the logs that the service has asked for
extern ConVar g_PackageIDAnonymous;  // what an anonymous account may download
extern ConVar g_PackageIDCyberCafe;
extern ConVar g_PackageIDsAcademic;      // a list
extern ConVar g_AppIDsKD;                // a list: the title that "bAllowGMSQueryViaCM_KD" governs
extern ConVar g_AppIDGMSQueryAlways;     // may query master servers through the CM whatever the settings say
extern ConVar g_AppIDsNeverServed;       // a list: a game server that falls back on one of these is set up wrongly
extern ConVar g_AppIDLauncherTool;       // launcher tools are not tracked as running games: this one,
extern ConVar g_AppIDFirstLauncherTool;  // and the 200 ids that begin with this one

// Ids that the server browser treats specially. Ferrox is the older family of game engines.
extern ConVar g_AppIDFerrox;             // stands for the whole family in a server's reply
extern ConVar g_AppIDLastFerrox;         // the family has the ids from 1 to this one
extern ConVar g_AppIDNoExtraData;        // its servers append data of their own to their details; below 65,536
extern ConVar g_AppIDFirstOfQv2Masters;  // the "qv1" masters serve the apps below this one,
extern ConVar g_AppIDsOfQv1Masters;      // and this list of further ones
extern ConVar g_AppIDOfRdkfMasters;      // the only app of the "rdkf" masters

// Whether a setting that is a list of numbers, separated by commas, has this one.
bool BSettingListsID( const ConVar &setting, uint32 unID );
