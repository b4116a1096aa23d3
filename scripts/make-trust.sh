#!/usr/bin/env bash
# Makes a development trust set: certificates and signing keys of servers at "localhost".   make-trust.sh FOLDER
set -euo pipefail
mkdir -p "$1"
cd "$1"
umask 077
for server in control relay; do
    openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -noenc -days 3650 -subj "/CN=localhost" \
        -addext "subjectAltName=DNS:localhost" -keyout $server.key.pem -outform DER -out $server.cert.der 2>/dev/null
done
for signer in server release; do
    openssl genpkey -algorithm ed25519 -outform DER -out pair
    tail -c 32 pair >$signer.ed25519.key
    openssl pkey -inform DER -in pair -pubout -outform DER | tail -c 32 >$signer.ed25519.pub
    rm pair
done
