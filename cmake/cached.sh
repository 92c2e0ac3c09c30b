#!/bin/sh
# cached.sh ROOT COMPILER ARGUMENT... compiles through the compiler cache, which finds a file again whatever folder the checkout lies in.

# The cache reads the compiler's list of headers (DEPEND): running the preprocessor, it would take an old precompiled header for the new one.
export CCACHE_BASEDIR="$1" CCACHE_NOHASHDIR=1 CCACHE_DEPEND=1 CCACHE_INODECACHE=1 CCACHE_PCH_EXTSUM=1 CCACHE_MAXSIZE=20G
export CCACHE_SLOPPINESS=pch_defines,time_macros
root=$1
shift

# Make wants blanks in a list of headers escaped, so the cache doesn't find the folder's name there, and another checkout would get that list.
case $root in *[[:space:]]*) export CCACHE_NAMESPACE="$root" ;; esac

for word; do
    [ "$before" = -o ] && object=$word
    [ "$before" = -MF ] && list=$word
    before=$word
done

# Dated when it began: what is edited while it compiles is newer, and will be compiled again.
: >"$object.began"
ccache "$@" || exit
touch -r "$object.began" "$object"

# A precompiled header never comes out the same twice, so the cache knows it by a sum of what went into it (PCH_EXTSUM).
case " $* " in
    *" c++-header "*) sed -e '1s/^[^:]*://' -e 's/\\$//' "$list" | xargs cat | md5sum >"$object.sum" ;;
esac
