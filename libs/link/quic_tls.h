// The TLS 1.3 half of a QUIC connection: who is trusted, and which protocol the two ends speak.
#pragma once
#include <gnutls/gnutls.h>
#include <ngtcp2/ngtcp2_crypto.h>

#include <memory>
#include <string>

#include "base/bytes.h"
#include "base/result.h"

namespace qz::quic {

using Credentials = std::shared_ptr<std::remove_pointer_t<gnutls_certificate_credentials_t>>;

// What a client trusts: this certificate (DER) alone.
Result<Credentials> trust_only(ByteView certificate);
// What a server shows: its certificate (DER) and the key to it.
Result<Credentials> identity(ByteView certificate, std::string_view private_key_pem);

class TlsSession {
public:
    // `server_name` is what a client wants to reach; empty on a server. `connection` must outlive the session.
    TlsSession(Credentials credentials, std::string server_name, ngtcp2_crypto_conn_ref* connection);
    TlsSession(const TlsSession&) = delete;
    ~TlsSession() { gnutls_deinit(session_); }

    gnutls_session_t native() const { return session_; }
    // After the handshake: a peer that names no protocol at all gets that far.
    bool protocol_agreed() const;

private:
    Credentials credentials_;
    std::string server_name_;
    gnutls_session_t session_ = nullptr;
};

}  // namespace qz::quic
