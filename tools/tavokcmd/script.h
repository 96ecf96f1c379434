#pragma once

// A script is another way to write the command line: each of its lines stands for some parameters.
//
//	login alice "open sesame"       -username alice -password "open sesame"
//	force_install_dir /srv/game     -dir /srv/game
//	app_update 740 validate         -command update -game 740 -verify_all
//
// docs/tavokcmd.md has all commands.

#include <string>
#include <vector>

// Returns the parameters that a line stands for. An unknown or malformed line stands for none.
std::vector< std::string > TranslateScriptLine( std::string_view line );
