# What every scene begins with. A scene is called as: scenes/NAME PROGRAMS FOLDER [ARGUMENT]...
# It runs the programs in PROGRAMS on new devices in FOLDER. Those are stopped however the scene ends.
set -euo pipefail

# Prints it without the control characters that a file's name may have.
say() { printf '%s\n' "$1" | LC_ALL=C sed -E 's/\xc2[\x80-\x9f]|[\x01-\x1f\x7f]/ /g'; }

fail() {
    say "$1" >&2
    exit 1
}

[ $# -ge 2 ] || fail "usage: $0 PROGRAMS FOLDER [ARGUMENT]..."
bin=$1
mkdir -p -- "$2"
folder=$(realpath -- "$2")
shownFolder=$(realpath --relative-base=. -- "$2")
shift 2

export QUOLM_ETHER=$folder/ether
unset QUOLM_ETHER_SOCKET
devices=()
serviceVariant=r$(od -An -N3 -tx1 /dev/urandom | tr -d ' ')

# on DEVICE PROGRAM [ARGUMENT]...
on() { QUOLM_DEVICE=$folder/$1 "$bin/$2" "${@:3}" 9<&-; }
# The same in the background, until the scene ends.
behind() { QUOLM_DEVICE=$folder/$1 "$bin/$2" "${@:3}" 9<&- & }

# Takes the folder, and removes what an earlier run has left of these devices. Call it once, before the first start.
beginScene() {
    exec 9<"$folder"
    flock --nonblock 9 || fail "Another run is using $shownFolder."
    trap stopDevices EXIT
    trap 'exit 130' INT
    devices=("$@")
    for name in "$@" ether; do rm -rf -- "${folder:?}/$name"; done
}

# startDevice NAME [OPTION]...: the options are those of "device start".
# Only devices with the same service type find each other, so no namesake on the network takes part.
startDevice() {
    on "$1" device start --until-exit-of $$ "${@:2}" >/dev/null
    on "$1" device prefs set --type text AlternateService "$serviceVariant"
}

# startOwnDevices NAME:CLASS...: devices of one account. Returns when each knows the others.
startOwnDevices() {
    local one other
    for one in "$@"; do
        startDevice "${one%:*}" --class "${one#*:}"
        on "${one%:*}" device set account kim@example.com
    done
    for one in "${@%:*}"; do
        for other in "${@%:*}"; do
            [ "$one" = "$other" ] || eventually "$one does not see $other." sees "$one" "$other"
        done
    done
}
sees() { [[ $(on "$1" device nearby) == *"$2"* ]]; }

stopDevices() {
    trap '' INT TERM HUP
    exec 2>/dev/null  # to the end, since the shell may tell of a killed job at any later command
    # These first: a tool that is only just beginning would start its device again.
    kill -KILL $(jobs -p) || true
    wait
    for device in "${devices[@]}"; do on "$device" device stop --now & done
    wait
    # The neighbourhood ends a moment after its last device: it removes its socket, and holds its folder locked until then.
    [ -d "$QUOLM_ETHER" ] || return 0
    for _ in {1..100}; do
        [ -n "$(find "$QUOLM_ETHER" -maxdepth 1 -type s)" ] || break
        sleep 0.1
    done
    flock --timeout 10 "$QUOLM_ETHER" true || true
}

# eventually WHAT_WENT_WRONG COMMAND...: tries the command until it succeeds, for 30 seconds. Only the last try's
# complaints are shown, and only if that has failed too.
eventually() {
    local deadline=$((SECONDS + 30))
    until "${@:2}" 2>"$folder/complaints.txt"; do
        if [ $SECONDS -ge $deadline ]; then
            cat "$folder/complaints.txt" >&2
            fail "That did not work: $1"
        fi
        sleep 0.1
    done
}

# byHand COMMAND...: the last words, with all that one types to do it on new devices.
byHand() {
    printf '\nBy hand:\n'
    printf '  %s\n' "export PATH=$(printf %q "$(realpath -- "$bin")"):\$PATH" "$@"
}
