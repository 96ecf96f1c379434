#include "clientdll/voice/audiolibrary.h"

#include "core1/interface.h"

namespace
{
struct AudioLibrary_t
{
	HModule m_hModule;
	IAudioDevice *( *m_pfnCreateDevice )();
	void ( *m_pfnValidatePlayback )( CValidator & );
	int ( *m_pfnService )();
	int ( *m_pfnSetMixFragmentMilliseconds )( int );
};

const AudioLibrary_t &BindAudioLibrary()
{
	static AudioLibrary_t s_library;
	if ( s_library.m_hModule )
		return s_library;

	s_library.m_hModule = LoadModule( "libaudio.so" );
	if ( !s_library.m_hModule )
		return s_library;

	const auto Resolve = []< class TFunc >( TFunc &pfn, const char *pchName ) {
		pfn = reinterpret_cast< TFunc >( GetModuleProcAddress( s_library.m_hModule, pchName ) );
	};
	Resolve( s_library.m_pfnCreateDevice, "CreateMilesAudioDevice" );
	Resolve( s_library.m_pfnValidatePlayback, "ValidateMilesPlayback" );
	Resolve( s_library.m_pfnService, "ServiceMiles" );
	Resolve( s_library.m_pfnSetMixFragmentMilliseconds, "SetMilesMixFragmentMilliseconds" );
	return s_library;
}
}  // namespace

IAudioDevice *CreateMilesAudioDevice()
{
	const auto pfn = BindAudioLibrary().m_pfnCreateDevice;
	return pfn ? pfn() : NULL;
}

void ValidateMilesPlayback( CValidator &validator )
{
	if ( const auto pfn = BindAudioLibrary().m_pfnValidatePlayback )
		pfn( validator );
}

int ServiceMiles()
{
	const auto pfn = BindAudioLibrary().m_pfnService;
	return pfn ? pfn() : 0;
}

int SetMilesMixFragmentMilliseconds( int cMilliseconds )
{
	const auto pfn = BindAudioLibrary().m_pfnSetMixFragmentMilliseconds;
	return pfn ? pfn( cMilliseconds ) : 0;
}

void AudioDeviceDeleter_t::operator()( IAudioDevice *pDevice ) const
{
	pDevice->Shutdown();
	delete pDevice;
}

CAudioDevicePtr OpenAudioDevice( bool bVoice, int nSampleRate, int cChannels )
{
	CAudioDevicePtr pDevice( CreateMilesAudioDevice() );
	if ( pDevice && !pDevice->Init( bVoice, nSampleRate, 16, cChannels ) )
		pDevice.reset();
	return pDevice;
}
