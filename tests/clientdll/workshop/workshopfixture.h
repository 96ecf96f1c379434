#pragma once

// What the stories about the workshop share. They use the world of the cloud's stories, with a second account, "bob".

#include "public/callbacks/workshop.h"
#include "tests/clientdll/cloud/cloudfixture.h"
#include "tests/support/filetree.h"

#include <iomanip>
#include <random>
#include <sstream>

using std::to_string;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr uint32 k_cubMiB = 1024 * 1024;

// A path in an account's cache: UGCPath( "referenced", hUGC ) + "data.vdf".
inline std::string UGCPath( const std::string &strKind, UGCHandle_t hUGC, int nAccount = 1001 )
{
	return BasePath( "userdata/" + to_string( nAccount ) + "/ugc/" + strKind + "/" + to_string( hUGC ) + "/" );
}

inline DownloadUGCResult_t Download( CPlayer &player, UGCHandle_t hUGC )
{
	return player.m_game.WaitForResult< DownloadUGCResult_t >( player->UGCDownload( hUGC, true, 0 ) );
}

// Reads a downloaded file to its end, in pieces.
inline std::string ReadUGC( CPlayer &player, UGCHandle_t hUGC )
{
	std::string strFile, strPiece( 700'000, '\0' );
	while ( const int32 cubRead = player->UGCRead( hUGC, strPiece.data(), strPiece.size(), strFile.size() ) )
		strFile.append( strPiece, 0, cubRead );
	return strFile;
}

inline bool BCompleted( CClient &client, TavokAPICall_t hCall )
{
	bool bFailed;
	return client.Utils().IsAPICallCompleted( hCall, &bFailed );
}

class CWorkshopWorld : public CCloudWorld
{
protected:
	CWorkshopWorld() { AddAccount( "bob" ); }

	uint64 Number( const std::string &strCommand ) { return std::stoull( Service( strCommand ) ); }
	std::string RandomFile( size_t cubFile ) { return RandomBytes( cubFile, std::random_device()() ); }

	// Has bob share a file of the game.
	UGCHandle_t Share( const std::string &strContents, const std::string &strName = "map.bin" )
	{
		const std::string strPath = HomePath( "shared" + to_string( m_cShared++ ) );
		WriteWholeFile( strPath, strContents );
		std::ostringstream command;
		command << "ugc-put bob 10 " << std::quoted( strName ) << " file=" << std::quoted( strPath );
		return Number( command.str() );
	}

	std::string Ranges( UGCHandle_t hUGC ) { return Service( "ugc " + to_string( hUGC ) + " ranges" ); }

private:
	int m_cShared = 0;
};
