#include "clientdll/content/filetransfermgr.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/files.h"
#include "tests/support/filetransferstream.h"

#include <stdlib.h>

namespace
{
class COutcome final : public IFileTransferCallback
{
public:
	EResult OnFileRequest( HConnection ) override { return k_EResultAccessDenied; }
	void OnReceiveComplete( EResult eResult, const char *, const char * ) override { m_bReceived = eResult == k_EResultOK; }

	bool m_bReceived = false;
};
}  // namespace

static std::vector< std::string > Samples()
{
	const std::string strFile = RandomBytes( 50 );
	return { TransferHeader( 1200 ) + TransferResponse( k_EResultOK, 0 ) + TransferEnd( k_EResultOK, "" ),
		TransferResponse( k_EResultOK, 50 ) + TransferPiece( 0, strFile.substr( 0, 20 ) ) +
			TransferPiece( 20, strFile.substr( 20 ) ) + TransferEnd( k_EResultOK, strFile ) };
}

static bool BReadTransfer( const uint8 *pubData, uint32 cubData )
{
	constexpr HConnection k_hConnection = 1;
	static const CTempDir s_dir;
	CFrameFunctionMgr frames;
	COutcome outcome;
	CFileTransferMgr mgr( &outcome, &frames );
	if ( !mgr.BReceiveFile( k_hConnection, "remote", s_dir.Path( "local" ).c_str(), 1 ) )
		abort();

	mgr.BRecvBytes( k_hConnection, pubData, cubData / 3 );
	mgr.BRecvBytes( k_hConnection, pubData + cubData / 3, cubData - cubData / 3 );
	return outcome.m_bReceived;
}

static CFuzzEntry s_entry( "filetransfer", Samples, BReadTransfer );
