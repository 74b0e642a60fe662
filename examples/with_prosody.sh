#!/bin/bash
# with_prosody.sh COMMAND...: runs the command with the address of an XMPP server behind it. The
# server is a prosody on this machine and ends with the command: domain example.test, users alice
# and bob, password "secret", rooms.
set -euo pipefail

folder=$(mktemp -d)
trap 'kill "$server" 2> /dev/null || true; wait; rm -rf "$folder"' EXIT

listens() { (exec 3<> "/dev/tcp/127.0.0.1/$port") 2> /dev/null; }
port=$((20000 + RANDOM % 10000))
while listens; do port=$((port + 1)); done

openssl req -x509 -newkey rsa:2048 -nodes -days 1 -subj /CN=example.test \
    -addext subjectAltName=DNS:example.test -keyout "$folder/key.pem" -out "$folder/certificate.pem" \
    2> /dev/null
mkdir -p "$folder/trusted" "$folder/data/example%2etest/accounts"
cp "$folder/certificate.pem" "$folder/trusted"
openssl rehash "$folder/trusted"
for user in alice bob; do
    echo 'return { ["password"] = "secret" };' > "$folder/data/example%2etest/accounts/$user.dat"
done
cat > "$folder/prosody.cfg.lua" << END
run_as_root = true
data_path = "$folder/data"
pidfile = "$folder/prosody.pid"
interfaces = { "127.0.0.1" }
c2s_ports = { $port }
s2s_ports = {}
modules_enabled = { "roster"; "saslauth"; "tls"; "disco"; "ping"; "smacks"; "private"; "vcard" }
modules_disabled = { "s2s" }
authentication = "internal_plain"
log = { error = "$folder/log" }
VirtualHost "example.test"
ssl = { key = "$folder/key.pem"; certificate = "$folder/certificate.pem" }
Component "rooms.example.test" "muc"
END
PATH=$PATH:/usr/sbin prosody -F --config "$folder/prosody.cfg.lua" > /dev/null 2>&1 &
server=$!
for _ in {1..100}; do
    ! listens || break
    sleep 0.1
done
SSL_CERT_DIR=$folder/trusted "$@" "127.0.0.1:$port"
