# Prepares a Debian 12 machine for building and running the product. Sourced by the scripts in the top folder.

build_tools=( g++-multilib cmake ninja-build pkg-config ccache lld protobuf-compiler python3 googletest valgrind
	libnice-dev )  # its i386 twin does not install; the headers serve both widths
libraries=( libssl-dev libcrypto++-dev libprotobuf-dev zlib1g-dev libbz2-dev libpng-dev libjpeg62-turbo-dev
	libutf8proc-dev libboost-context-dev libbenchmark-dev libexpat1-dev libc6-dbg libpcre3-dev libopus-dev libspeexdsp-dev
	libtag1-dev libglib2.0-dev libnice10 )

# Installs those of the given packages that are missing.
install_packages()
{
	local missing=() package states
	for package in "$@"; do
		# A package that is known for two architectures has two states.
		states=$( dpkg-query -W -f ' ${db:Status-Status} ' "$package" 2>/dev/null ) || true
		[[ $states == *" installed "* ]] || missing+=( "$package" )
	done
	[ ${#missing[@]} -gt 0 ] || return 0

	echo "Installing ${missing[*]}"
	export DEBIAN_FRONTEND=noninteractive
	local install=( apt-get install -qq --no-install-recommends --no-remove -o Dpkg::Use-Pty=0 "${missing[@]}" )
	dpkg --add-architecture i386
	# The package lists may be absent, old, or without the i386 side.
	"${install[@]}" >/dev/null 2>&1 || { apt-get update -qq; "${install[@]}" >/dev/null; }
}

# Sets the array run32 to what must stand before a command that starts 32-bit programs: nothing, or the emulator's
# script. TAVOK_EMULATE=1 chooses the emulator even where the kernel would do. Needs the i386 C library.
find_way_to_run_32bit()
{
	local probe=( /lib/ld-linux.so.2 --version )
	run32=()
	if [ "${TAVOK_EMULATE-}" != 1 ] && "${probe[@]}" >/dev/null 2>&1; then
		return
	fi

	echo "32-bit programs run under qemu: this kernel refuses them, or TAVOK_EMULATE is set."
	run32=( "$PWD/tests/emulated" )
	if ! { install_packages qemu-user-static && "${run32[@]}" "${probe[@]}" >/dev/null; }; then
		echo "Error: 32-bit programs cannot run here. That needs a kernel that starts them (ia32_emulation=on), or else" \
			"the package qemu-user-static, root, and Linux 6.7 or later with user namespaces and binfmt_misc." >&2
		exit 1
	fi
}

# Provides build/nginx/usr/sbin/nginx for the benchmarks. The package is only unpacked: installing it would start a web
# server on the machine's port 80.
unpack_nginx()
{
	[ ! -x build/nginx/usr/sbin/nginx ] || return 0
	mkdir -p build/nginx
	( cd build/nginx && { apt-get download -qq nginx || { apt-get update -qq; apt-get download -qq nginx; }; } && dpkg-deb -x nginx_*.deb . )
}
