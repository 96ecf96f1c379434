# What `cmake --install build/release --prefix PREFIX` lays out. Every path inside is relative, so PREFIX can be moved.
#
#	bin/tavokcmd                  a link to the start script
#	lib/tavok/                    the library, its two base libraries, the installer, the blank avatars
#	lib/pkgconfig/tavokclient.pc
#	include/tavok/                the headers that a game needs
#	include/tavok/interfaces/     the internal interfaces, which only a host needs

set_target_properties( tavokclient corestd_s tavokcmd PROPERTIES INSTALL_RPATH "$ORIGIN" )
install( TARGETS tavokclient core0_s corestd_s tavokcmd LIBRARY DESTINATION lib/tavok RUNTIME DESTINATION lib/tavok )
install( PROGRAMS tools/tavokcmd/tavokcmd.sh DESTINATION lib/tavok )
install( DIRECTORY graphics DESTINATION lib/tavok )

file( CREATE_LINK ../lib/tavok/tavokcmd.sh "${CMAKE_BINARY_DIR}/tavokcmd.link" SYMBOLIC )
install( FILES "${CMAKE_BINARY_DIR}/tavokcmd.link" DESTINATION bin RENAME tavokcmd )

install( DIRECTORY "${generated}/published" DESTINATION include/tavok )
install( DIRECTORY "${generated}/interfaces" DESTINATION include/tavok FILES_MATCHING PATTERN "iclient*.h" )
install( DIRECTORY public/callbacks public/enums public/types DESTINATION include/tavok/public )
install( FILES public/client_capi.h public/moneyamount.h public/tavokid.h public/tavoktypes.h DESTINATION include/tavok/public )
install( FILES core0/platform.h DESTINATION include/tavok/core0 )
install( FILES tools/tavokclient.pc DESTINATION lib/pkgconfig )
