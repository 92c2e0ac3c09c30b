#!/usr/bin/env bash
# The settings' file holds only words that docs/settings.md explains: a misspelt one would do nothing, and nobody would say so.
cd "$(dirname "$0")/../../.."
file=foundation/resources/qv-config/Preferences.plist
unknown=0
for word in $(grep -o '<key>[^<]*' $file | cut -d '>' -f 2 | sort -u); do
    grep -q "\`$word\`" docs/settings.md || grep -q "<key>Include</key><string>$word<" $file && continue
    echo "$file: docs/settings.md doesn't know \"$word\""
    unknown=1
done
exit $unknown
