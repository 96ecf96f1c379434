#!/bin/sh
# Starts the installer that lies beside this script, so that it finds the libraries of that folder wherever the folder
# has been copied to. The working directory stays the caller's.
folder=$( dirname "$( readlink -f "$0" )" )

# Installed, bin/tavokcmd is a link to this script. Some ways to copy the folder, such as scp -r, put a second script there.
[ ! "$folder/tavokcmd" -ef "$0" ] || folder=$folder/../lib/tavok

LD_LIBRARY_PATH=$folder${LD_LIBRARY_PATH:+:$LD_LIBRARY_PATH} exec "$folder/tavokcmd" "$@"
