#!/bin/sh
# Starts the installer that lies beside this script, so that it finds the libraries of that folder wherever the folder
# has been copied to. The working directory stays the caller's.
folder=$( dirname "$( readlink -f "$0" )" )

# Installed, the script is known as tavokcmd. A copy of it under that name would start itself for ever.
if [ "$folder/tavokcmd" -ef "$0" ]; then
	echo "$0 was copied without its folder. Make a link to the installed tavokcmd instead." >&2
	exit 1
fi
LD_LIBRARY_PATH=$folder${LD_LIBRARY_PATH:+:$LD_LIBRARY_PATH} exec "$folder/tavokcmd" "$@"
