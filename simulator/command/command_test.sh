#!/usr/bin/env bash
# The command as processes: who may start, and that nobody is left behind. Its argument is the program.
dulm=$1
place=$(mktemp -d)
export DULM_AIR=$place/air
unset DISPLAY XDG_DATA_HOME
trap 'kill $(jobs -p) 2>/dev/null; wait; rm -rf "$place"' EXIT

fail() { echo "FAILED: $1"; cat "$place"/said*; exit 1; }
start() { : >"$place/said"; "$dulm" "$@" </dev/null >"$place/said" 2>&1 & command=$!; }
untilItSays() { until grep -q "$1" "$place/said"; do kill -0 $command || fail "it has ended before \"$1\""; sleep 0.1; done; }
untilHomesAreFree() { for part in phone watch services; do flock -w 60 "$place/home/$part/lock" true || fail "the $part is left behind"; done; }

mkdir -p "$place/home/phone"
flock -F "$place/home/phone" sleep 600 &  # as anybody can who may look into it
start --home "$place/home"
untilItSays "connected to watch"
timeout 60 "$dulm" --home "$place/home" </dev/null >"$place/said by the second" 2>&1
[[ $? == 1 ]] && grep -q "already" "$place/said by the second" || fail "two run in one home"

kill -KILL $command
untilHomesAreFree

start --home "$place/home"
untilItSays "connected to watch"
for part in $(cat /proc/$command/task/$command/children); do grep -qz '^phone$' /proc/$part/cmdline && kill -KILL $part; done
wait $command && fail "without keys to start it again, a dead phone counts as success"
untilHomesAreFree

for try in 1 2 3; do
    start --home "$place/home"
    untilItSays "answering"
    kill $command  # it starts the others all the same, and ends them at once
    timeout 60 tail --pid=$command -f /dev/null || fail "it goes on though it was ended early"
    wait $command && ! grep -q "crashed" "$place/said" || fail "it takes an early end for a crash"
done

start --once
untilItSays "tour, pairing"
kill -TERM $command
wait $command && fail "a tour that was called off counts as complete"
grep -q "tour is called off" "$place/said" && ! grep -q "went wrong" "$place/said" || fail "the tour goes on, or has failed, when it is called off"

timeout 60 "$dulm" --home "$place/home" </dev/null | head -n 1
[[ ${PIPESTATUS[0]} == 0 ]] || fail "it goes on though nobody reads any more what it says"

start --home "$place/unpaired" --watch "somebody's watch"
untilItSays "somebody's watch will be picked"
kill $command
wait $command

HOME=$place "$dulm" services </dev/null >"$place/said by the services" 2>&1 &
services=$!
until grep -q "answering" "$place/said by the services"; do kill -0 $services || fail "no services"; sleep 0.1; done
HOME=$place start phone  # in another terminal
untilItSays "will be picked"
kill $command $services
wait $command $services
grep -q "dulm\[" "$place/said" && fail "a phone by itself shows its log to whoever hasn't asked for it"

if ! grep -qa __ubsan "$dulm"; then  # the checkers need files themselves
    (ulimit -n 5 && exec "$dulm" services --home "$place/alone") >"$place/said" 2>/dev/null && fail "it runs without files to open"
    grep -q "^FAILED: " "$place/said" || fail "a program that stops itself doesn't say why"
fi

touch "$place/file"
DULM_AIR=$place/file start --home "$place/home"
wait $command && fail "it runs without a place to meet"
grep -q "can't meet" "$place/said" && ! grep -q "crashed" "$place/said" || fail "it doesn't say why phone and watch can't meet"

unset DULM_AIR
export XDG_RUNTIME_DIR=$place
start --home "$place/home"
untilItSays "connected to watch"
mv "$place/said" "$place/said by the first"
start --home "$place/other" --join "$place/home"
untilItSays "answering on this machine already"
untilItSays "the phone has confirmed the pairing"  # its own watch, though both are listed
kill $command
wait $command
start --home "$place/other"
untilItSays "connected to watch"
[[ $(ls "$place"/dulm/*/services.json | wc -l) == 2 ]] || fail "two homes share their services"

export DULM_AIR=$place/shared
for home in one another; do
    start services --home "$place/$home"
    untilItSays "answering"
    grep -o '"authority":"[^"]*"' "$DULM_AIR/services.json" >>"$place/authorities"
    kill $command
    wait $command
done
[[ $(wc -l <"$place/authorities") == 2 && $(sort -u "$place/authorities" | wc -l) == 1 ]] ||
    fail "a running phone doesn't trust the services of another home"

if command -v Xvfb >/dev/null; then  # nothing else needs it
    Xvfb -displayfd 3 3>"$place/number" 2>/dev/null &
    display=$!
    until [[ -s $place/number ]]; do kill -0 $display || fail "no display"; sleep 0.1; done
    DISPLAY=:$(<"$place/number") start --home "$place/shown"
    untilItSays "shows in a window"
    kill $display
    wait $command || fail "a phone whose display goes away doesn't end in order"
fi

start --home "$place/third" --track "$place/file"
wait $command && fail "a track that can't be read counts as success"
grep -q "can't be read" "$place/said" && ! grep -q "crashed" "$place/said" || fail "it doesn't say that the track can't be read"
