#pragma once

// A callback is a small record that the engine sends to its hosts. Each kind is a packed struct in one of this
// folder's headers, with its id. A new kind takes the next id above those of its header:
//
//	struct LowBatteryPower_t
//	{
//		static constexpr int k_iCallback = 702;
//		uint8 m_nMinutesBatteryLeft = 0;
//	};
//
// Whatever posts a callback takes a CTavokCallback, and any such record converts to one:
//
//	PostCallbackToAll( LowBatteryPower_t{ 5 } );
//
// A record that also has a DESCRIBE_CALLBACK is printed field by field when it is posted, if the console command
// "log_callbacks" has selected its id.

#include "public/tavoktypes.h"

#include <span>
#include <type_traits>

// What a host receives when it polls a pipe. The payload belongs to the library.
struct CallbackMsg_t
{
	HTavokUser m_hTavokUser = k_hTavokUserInvalid;
	int32 m_iCallback = 0;
	uint8 *m_pubParam = nullptr;
	int32 m_cubParam = 0;
};

template < class T >
concept CallbackRecord = std::is_trivially_copyable_v< T > && requires
{
	int( T::k_iCallback );
};

// One member of a record, for the log. For an array, the size is that of one element.
struct CallbackField_t
{
	int m_nOffset;
	int m_cubElement;
	int m_cElements;
	const char *m_pchName;
	const char *m_pchType;
};

// Specialised by DESCRIBE_CALLBACK.
template < class T >
struct CallbackDescription_t
{
	static constexpr const char *k_pchName = nullptr;
	static constexpr std::span< const CallbackField_t > k_rgFields = {};
};

// Stands after the struct. The type of an array field is the type of its elements.
//
//	DESCRIBE_CALLBACK( AppRenamed_t, "AppRenamed", CALLBACK_FIELD( AppId_t, m_nAppID ), CALLBACK_FIELD( char, m_szName ) );
#define DESCRIBE_CALLBACK( T, pchName, ... )                                                                                     \
	template <>                                                                                                                  \
	struct CallbackDescription_t< T >                                                                                            \
	{                                                                                                                            \
		using Record_t = T;                                                                                                      \
		static constexpr const char *k_pchName = pchName;                                                                        \
		static constexpr CallbackField_t k_rgFields[] = { __VA_ARGS__ };                                                         \
	}

#define CALLBACK_FIELD( type, member )                                                                                           \
	CallbackField_t                                                                                                              \
	{                                                                                                                            \
		offsetof( Record_t, member ), sizeof( type ), sizeof( Record_t::member ) / ( sizeof( type ) ), #member, #type            \
	}

// A view of one record of any kind. It does not copy the record, so use it as a parameter and never keep it.
class CTavokCallback
{
public:
	template < CallbackRecord T >
	CTavokCallback( const T &record )
		: m_iCallback( T::k_iCallback ), m_pubData( &record ), m_cubData( sizeof( T ) ),
		  m_pchName( CallbackDescription_t< T >::k_pchName ), m_fields( CallbackDescription_t< T >::k_rgFields )
	{}

	// For a payload whose id or size is known only at run time.
	CTavokCallback( int iCallback, const void *pubData, int cubData )
		: m_iCallback( iCallback ), m_pubData( pubData ), m_cubData( cubData )
	{}

	int GetCallbackID() const { return m_iCallback; }
	const void *GetData() const { return m_pubData; }
	int GetDataSize() const { return m_cubData; }

	// NULL and empty for a record without a description.
	const char *GetName() const { return m_pchName; }
	std::span< const CallbackField_t > GetFields() const { return m_fields; }

private:
	int m_iCallback;
	const void *m_pubData;
	int m_cubData;
	const char *m_pchName = nullptr;
	std::span< const CallbackField_t > m_fields;
};
