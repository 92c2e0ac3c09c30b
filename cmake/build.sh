# Sourced by ./run, ./test and .ci/run: installs what is missing and builds. Says in plain words what it does.
set -euo pipefail
preset=plain
cd -P "$(dirname "${BASH_SOURCE[0]}")/.."  # a link to the checkout is no other one, to be built anew

trap 'exit 130' INT  # apt-get finishes what it has begun, and then reports success

# Whoever once started this with root's rights has files here that are in their way now.
trap '[ $? = 0 ] || [ -z "$(find build ! -type l ! -writable -print -quit 2>/dev/null)" ] ||
    echo "Another user, such as root, has built here. Let them remove $PWD/build, and start this again as yourself."' EXIT

# logged FILE COMMAND... : what the command says goes to the file. A terminal shows the last line as a sign of life.
logged() {
    local file=$1 status=0 note=
    shift
    : >"$file"
    if [ -t 1 ]; then
        {
            trap 'note="Ends after this: "' INT
            while sleep 1; kill -0 $$; do
                line=$note$(tail -n 1 "$file")
                printf '\r\e[K%s' "${line:0:70}"
            done
        } 2>/dev/null &
        disown
    fi
    "$@" >"$file" 2>&1 || status=$?
    [ ! -t 1 ] || { kill $!; printf '\r\e[K'; }
    [ $status = 0 ] || { tail -n 30 "$file"; exit 1; }
}

# install_packages PACKAGE...
install_packages() {
    local installed missing=()
    installed=$(dpkg-query -W -f '<${Package} ${db:Status-Status}>' "$@" 2>/dev/null) || true  # it fails when one is unknown
    for package; do
        [[ $installed == *"<$package installed>"* ]] || missing+=("$package")
    done
    [ ${#missing[@]} -gt 0 ] || return 0
    echo "Installing from Debian: ${missing[*]}"
    local as_root=()
    if [ "$(id -u)" != 0 ]; then
        command -v sudo >/dev/null && echo "That needs root's rights; sudo may ask for your password." && sudo true || {
            echo "Root can install them with this command; then start this again as yourself:"
            echo "apt-get update && apt-get install -y --no-install-recommends ${missing[*]}"
            exit 1
        }
        as_root=(sudo)
    fi
    mkdir -p build
    logged build/install.log "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive \
        sh -c 'apt-get update && apt-get install -y --no-install-recommends "$@"' apt-get "${missing[@]}"
    rm -f build/*/CMakeFiles/configured_by.json
}

# build TARGET... : all but the benchmarks when none is named
build() {
    if [[ $PWD == *[][\"\\\#\$\;\|\<\>]* ]]; then
        echo 'CMake can build nothing in a folder whose path has one of these signs: [ ] " \ # $ ; | < >'
        echo "Rename or move $PWD, please."
        exit 1
    fi
    install_packages $(cat cmake/packages.txt)
    mkdir -p build
    local folder=build/$preset
    # Only a new or broken folder, new presets and new packages need this: the build itself notices all else, and that takes seconds less.
    if ! grep -qsxF "CMAKE_HOME_DIRECTORY:INTERNAL=$PWD" "$folder/CMakeCache.txt" || [ ! -f "$folder/build.ninja" ] ||
        ! cmp -s CMakePresets.json "$folder/CMakeFiles/configured_by.json"; then
        logged build/configure.log cmake --preset "$preset"
        cp CMakePresets.json "$folder/CMakeFiles/configured_by.json"
    fi
    local targets=()
    [ $# = 0 ] || targets=(--target "$@")
    local quietly=()
    [ -t 1 ] || quietly=(-- --quiet)  # a terminal shows the progress in one line
    cmake --build --preset "$preset" "${targets[@]}" "${quietly[@]}"
}
