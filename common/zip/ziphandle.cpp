/*
 * Turns result codes into English text by a linear search of a constant table, and copies that
 * text into a caller's buffer. The handle template uses it for handles of either kind.
 */
#include "common/zip/ziphandle.h"

#include <string_view>

static constexpr struct
{
	EZipResult m_eResult;
	std::string_view m_text;
} k_rgResultTexts[] = {
	{ k_EZipResultOK, "Success" },
	{ k_EZipResultNoDuplicate, "Culdn't duplicate handle" },
	{ k_EZipResultNoFile, "Couldn't create/open file" },
	{ k_EZipResultNoMemory, "Failed to allocate memory" },
	{ k_EZipResultWrite, "Error writing to file" },
	{ k_EZipResultNotFound, "File not found in the zipfile" },
	{ k_EZipResultMore, "Still more data to unzip" },
	{ k_EZipResultCorrupt, "Zipfile is corrupt or not a zipfile" },
	{ k_EZipResultRead, "Error reading file" },
	{ k_EZipResultArgs, "Caller: faulty arguments" },
	{ k_EZipResultNotMemory, "Caller: can only get memory of a memory zipfile" },
	{ k_EZipResultMemorySize, "Caller: not enough space allocated for memory zipfile" },
	{ k_EZipResultFailed, "Caller: there was a previous error" },
	{ k_EZipResultEnded, "Caller: additions to the zip have already been ended" },
	{ k_EZipResultMisSize, "Zip-bug: the anticipated size turned out wrong" },
	{ k_EZipResultPartialUnzip, "Caller: the file had already been partially unzipped" },
	{ k_EZipResultWrongMode, "Caller: mixing creation and opening of zip" },
	{ k_EZipResultNotInited, "Zip-bug: internal initialisation not completed" },
	{ k_EZipResultSeek, "Zip-bug: trying to seek the unseekable" },
	{ k_EZipResultNoChange, "Zip-bug: tried to change mind, but not allowed" },
	{ k_EZipResultFlate, "Zip-bug: an internal error during flation" },
};

static std::string_view ResultText( uint32 unResult )
{
	for ( const auto &row : k_rgResultTexts )
	{
		if ( row.m_eResult == unResult )
			return row.m_text;
	}
	// Codes without a row end up here, so a caller gets text for any number.
	return "unknown zip result code";
}

uint32 DescribeZipResult( uint32 unResult, char *pchBuf, uint32 cubBuf )
{
	std::string_view text = ResultText( unResult );
	// One byte is kept for the terminator, and copy returns how many characters it wrote, so the
	// terminator follows directly. With cubBuf 4, "Success" becomes "Suc", and the function still
	// returns 7, which shows the caller that the text was cut.
	if ( pchBuf && cubBuf > 0 )
		pchBuf[text.copy( pchBuf, cubBuf - 1 )] = '\0';
	return text.size();
}
