/*
 * Writes captured or heard samples to WAV files, and plays a file back in place of a microphone.
 * Append creates its file on first use, with a header whose sizes are 0, and adds samples behind
 * it. Read loads a whole file into memory and hands out as many samples as the time since the
 * previous Read calls for. Both sides rely on the 44-byte layout of WaveHeader_t.
 */
#include "clientdll/voice/wavefile.h"

#include "clientdll/voice/voiceformat.h"
#include "core1/fileio.h"
#include "core1/utlbuffer.h"
#include "core1/validate.h"

#include <algorithm>

namespace
{
struct WaveHeader_t
{
	char m_rgchRIFF[4] = { 'R', 'I', 'F', 'F' };
	uint32 m_cubRest = 0;  // of the file, after this field
	char m_rgchWAVE[4] = { 'W', 'A', 'V', 'E' };
	char m_rgchFormat[4] = { 'f', 'm', 't', ' ' };
	uint32 m_cubFormat = 16;
	uint16 m_usEncoding = 1;  // PCM
	uint16 m_cChannels = 1;
	uint32 m_nSampleRate = k_nVoiceSampleRate;
	uint32 m_cubPerSecond = k_nVoiceSampleRate * sizeof( int16 );
	uint16 m_cubPerSample = sizeof( int16 );
	uint16 m_cBitsPerSample = 16;
	char m_rgchData[4] = { 'd', 'a', 't', 'a' };
	uint32 m_cubData = 0;
};
// The struct is written to disk as it lies in memory, so padding between fields would spoil the
// file. Load also skips this many bytes.
static_assert( sizeof( WaveHeader_t ) == 44 );
}  // namespace

void CWaveFileWriter::Append( const char *pchPath, const void *pvSamples, int cubSamples )
{
	if ( !pchPath[0] )
		return;

	// The flag is set even if the file cannot be created, so the attempt and its message happen
	// once.
	if ( !std::exchange( m_bStarted, true ) )
	{
		Msg( "beginning write of %s data to file %s (close Tavok before using)\n", m_pchDescription, pchPath );
		if ( m_file.BSetFile( pchPath ) )
			WriteHeader( 0 );
	}
	if ( m_file.BIsOpen() && cubSamples > 0 )
		(void)m_file.Write( pvSamples, cubSamples );
}

void CWaveFileWriter::Close()
{
	if ( m_file.BIsOpen() && m_file.Seek( 0, k_ESeekSet ) )
		WriteHeader( uint32( m_file.GetPosition() ) );
	m_file.Close();
}

// While the file's size is not known, it is given as 0.
void CWaveFileWriter::WriteHeader( uint32 cubFile )
{
	WaveHeader_t header;
	if ( cubFile > 0 )
	{
		// The size field does not count itself or the four bytes before it. For a file of 1044
		// bytes, the two sizes are 1036 and 1000.
		header.m_cubRest = cubFile - offsetof( WaveHeader_t, m_rgchWAVE );
		header.m_cubData = cubFile - sizeof( header );
	}
	(void)m_file.Write( &header, sizeof( header ) );
}

int CVoiceInputFile::Read( const char *pchPath, double flNow, std::span< int16 > samples )
{
	if ( m_strInputFile != pchPath )
	{
		Load( pchPath );
		// A new file starts with one second due, so the first Read can deliver up to 16000
		// samples.
		m_flInputFileTime = flNow - 1.0;
	}

	// After 0.02 seconds, 320 samples are due. The time moves on whatever is delivered, so samples
	// that do not fit into the span are not made up for later.
	const double flSamplesDue = ( flNow - std::exchange( m_flInputFileTime, flNow ) ) * k_nVoiceSampleRate;
	if ( m_vecSamplesInputSourceFile.IsEmpty() )
		return 0;

	// The lower limit covers a clock that has gone backwards.
	const int cSamples = int( std::clamp( flSamplesDue, 0.0, double( samples.size() ) ) );
	for ( int16 &sSample : samples.first( cSamples ) )
	{
		sSample = m_vecSamplesInputSourceFile[m_nInputFilePos++];
		if ( m_nInputFilePos == m_vecSamplesInputSourceFile.Count() )
		{
			Msg( "voice input file %s looped\n", pchPath );
			m_nInputFilePos = 0;
		}
	}
	return cSamples;
}

void CVoiceInputFile::Load( const char *pchPath )
{
	// The path is stored before loading, so that a file that cannot be read is not tried again at
	// the next Read with the same path.
	m_strInputFile = pchPath;
	m_vecSamplesInputSourceFile.Purge();
	m_nInputFilePos = 0;

	CUtlBuffer buf;
	if ( !BLoadFileIntoBuffer( pchPath, buf, false ) )
		return;

	// A file without this mark is taken as bare samples from its first byte. A WAV file shorter
	// than the header is skipped to its end and yields no samples.
	if ( buf.PeekRemaining().starts_with( "RIFF" ) )
		buf.SeekGet( CUtlBuffer::SEEK_HEAD, std::min< int >( sizeof( WaveHeader_t ), buf.TellMaxPut() ) );
	const int cSamples = buf.GetBytesRemaining() / sizeof( int16 );
	m_vecSamplesInputSourceFile.SetCount( cSamples );
	buf.Get( m_vecSamplesInputSourceFile.Base(), cSamples * sizeof( int16 ) );
	Msg( "loaded voice input file %s, %d samples (%.1f seconds)\n", pchPath, cSamples, double( cSamples ) / k_nVoiceSampleRate );
}

DEFINE_VALIDATE( CVoiceInputFile, m_strInputFile, m_vecSamplesInputSourceFile )
