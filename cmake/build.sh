# Sourced by ./run, ./test and .ci/run: installs what is missing and builds. Says in plain words what it does.
set -euo pipefail
preset=plain
cd "$(dirname "${BASH_SOURCE[0]}")/.."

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
        command -v sudo >/dev/null || { echo "That needs root's rights: run this once as root."; exit 1; }
        echo "That needs root's rights; sudo may ask for your password."
        as_root=(sudo)
    fi
    mkdir -p build
    if ! { "${as_root[@]}" apt-get update &&
        "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y --no-install-recommends "${missing[@]}"; } >build/install.log 2>&1; then
        tail -n 20 build/install.log
        exit 1
    fi
    rm -f build/*/CMakeFiles/configured_by.json
}

# build TARGET... : all but the benchmarks when none is named
build() {
    install_packages $(cat cmake/packages.txt)
    mkdir -p build
    local folder=build/$preset
    # Only a new or broken folder, new presets and new packages need this: the build itself notices all else, and that takes seconds less.
    if ! grep -qsxF "CMAKE_HOME_DIRECTORY:INTERNAL=$PWD" "$folder/CMakeCache.txt" || [ ! -f "$folder/build.ninja" ] ||
        ! cmp -s CMakePresets.json "$folder/CMakeFiles/configured_by.json"; then
        cmake --preset "$preset" >build/configure.log 2>&1 || { cat build/configure.log; exit 1; }
        cp CMakePresets.json "$folder/CMakeFiles/configured_by.json"
    fi
    local targets=()
    [ $# = 0 ] || targets=(--target "$@")
    local quietly=()
    [ -t 1 ] || quietly=(-- --quiet)  # a terminal shows the progress in one line
    cmake --build --preset "$preset" "${targets[@]}" "${quietly[@]}"
}
