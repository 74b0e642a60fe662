#!/usr/bin/env bash
# What a call costs the conversation manager (call_uas), the dialog layer alone (sip_uas) and sipp's
# own server under the same load from sipp.
# sip_calls.sh <folder of the programs> [calls [calls per second]]
set -euo pipefail

folder=$1
calls=${2:-20000}
rate=${3:-2000}
port=$((10000 + $$ * 16 % 22000))
trap 'kill $(jobs -p) 2> /dev/null || true' EXIT

main() {
    printf '%-22s %12s %12s %10s\n' "$rate calls/s" "CPU per call" "memory" failed
    for transport in udp tcp; do
        for server in call_uas sip_uas; do
            measure "$transport $server" "$folder/$server" --port $((++port)) \
                --transport "$transport"
        done
        measure "$transport sipp" sipp -sn uas -i 127.0.0.1 -p $((++port)) -t "${transport:0:1}1" \
            -nostdin
    done
}

# measure <name> <command...>: starts a server on $port, calls it and ends it.
measure() {
    local name=$1 pid ticks memory result failed
    shift
    "$@" > /dev/null 2>&1 &
    pid=$!
    sleep 1
    result=$(sipp -sn uac -i 127.0.0.1 -t "${name:0:1}1" -r "$rate" -m "$calls" -l "$calls" \
        -nostdin "127.0.0.1:$port" 2>&1 || true)
    failed=$((calls - $(awk '/Successful call/ { print $NF }' <<< "$result" | tail -1)))
    ticks=$(awk '{ sub(/.*\) /, ""); print $12 + $13 }' "/proc/$pid/stat")
    memory=$(awk '/VmRSS/ { print int($2 / 1024) }' "/proc/$pid/status")
    printf '%-22s %9d us %9d MB %10d\n' "$name" \
        $((ticks * 1000000 / $(getconf CLK_TCK) / calls)) "$memory" "$failed"
    kill "$pid"
    wait "$pid" 2> /dev/null || true
}

main
