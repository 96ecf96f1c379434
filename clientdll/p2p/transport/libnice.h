/*
 * Keeps one list of C function names and builds from it a table of typed function pointers. The
 * list is expanded twice: here each name becomes a member of LibNice_t, and in libnice.cpp each
 * name becomes the string by which dlsym finds the address for that member. GetLibNice runs the
 * loading once, keeps the filled table in a static, and returns a pointer to it. The headers are
 * included for their types and prototypes; a direct call to one of the listed functions would
 * bring back the link dependency, so calls go through the table.
 */
#pragma once

// The functions that the transport needs of libnice and GLib. The two bring over 40 shared objects with them, which few
// hosts need, so they are not linked but opened on first use.

#include <agent.h>
#include <pseudotcp.h>

// To use one more function, add its name here; its member and its binding follow. The name must be
// a real exported symbol, not a macro of the headers: g_signal_connect, for example, is a macro
// around g_signal_connect_data, so the latter is listed. GLib's functions can stand beside
// libnice's because dlsym, given the handle of libnice, also searches the libraries that it
// depends on. A name that the installed library lacks makes the whole table unavailable, not just
// that one function.
#define FOR_EACH_LIBNICE_FUNCTION( X )                                                                                           \
	X( g_main_context_new )                                                                                                      \
	X( g_main_context_unref )                                                                                                    \
	X( g_main_context_iteration )                                                                                                \
	X( g_main_context_query )                                                                                                    \
	X( g_main_context_set_poll_func )                                                                                            \
	X( g_main_context_wakeup )                                                                                                   \
	X( g_main_context_push_thread_default )                                                                                      \
	X( g_main_context_pop_thread_default )                                                                                       \
	X( g_timeout_source_new )                                                                                                    \
	X( g_source_set_callback )                                                                                                   \
	X( g_source_attach )                                                                                                         \
	X( g_source_destroy )                                                                                                        \
	X( g_source_unref )                                                                                                          \
	X( g_object_new )                                                                                                            \
	X( g_object_set )                                                                                                            \
	X( g_object_unref )                                                                                                          \
	X( g_signal_connect_data )                                                                                                   \
	X( g_signal_handlers_disconnect_matched )                                                                                    \
	X( g_socket_get_type )                                                                                                       \
	X( g_type_class_ref )                                                                                                        \
	X( g_slist_free )                                                                                                            \
	X( g_strdup )                                                                                                                \
	X( nice_address_set_ipv4 )                                                                                                   \
	X( nice_address_set_port )                                                                                                   \
	X( nice_candidate_new )                                                                                                      \
	X( nice_candidate_free )                                                                                                     \
	X( nice_agent_new_full )                                                                                                     \
	X( nice_agent_add_local_address )                                                                                            \
	X( nice_agent_add_stream )                                                                                                   \
	X( nice_agent_set_relay_info )                                                                                               \
	X( nice_agent_attach_recv )                                                                                                  \
	X( nice_agent_gather_candidates )                                                                                            \
	X( nice_agent_set_remote_candidates )                                                                                        \
	X( nice_agent_get_remote_candidates )                                                                                        \
	X( nice_agent_get_selected_pair )                                                                                            \
	X( nice_agent_restart_stream )                                                                                               \
	X( nice_agent_send )                                                                                                         \
	X( nice_agent_close_async )                                                                                                  \
	X( pseudo_tcp_socket_get_type )                                                                                              \
	X( pseudo_tcp_socket_connect )                                                                                               \
	X( pseudo_tcp_socket_send )                                                                                                  \
	X( pseudo_tcp_socket_recv )                                                                                                  \
	X( pseudo_tcp_socket_notify_mtu )                                                                                            \
	X( pseudo_tcp_socket_notify_clock )                                                                                          \
	X( pseudo_tcp_socket_notify_packet )

// Binding stops at the first name that is not found, and such a table is thrown away. So whoever
// gets a table from GetLibNice finds all its pointers set and need test only the table itself for
// NULL. The pointers stay valid for the life of the process, because the library is opened with
// RTLD_NODELETE.
struct LibNice_t
{
// The type is taken from the header's prototype, so the compiler checks calls through the table
// like direct ones, and the variable arguments of g_object_set keep working. decltype does not
// evaluate its operand, so naming the function here creates no reference for the linker. The
// leading :: means the global function and not the member of the same name that is being declared.
#define DECLARE_FUNCTION( name ) decltype( &::name ) name = nullptr;
	// For example, X( g_strdup ) becomes decltype( &::g_strdup ) g_strdup = nullptr, a pointer
	// that takes a const gchar * and returns a gchar *.
	FOR_EACH_LIBNICE_FUNCTION( DECLARE_FUNCTION )
#undef DECLARE_FUNCTION
};

// For any thread. Returns NULL if the library is not installed. Once loaded it stays, because GLib cannot be unloaded.
const LibNice_t *GetLibNice();
