#include "link/quic_tls.h"

#include <gnutls/x509.h>
#include <ngtcp2/ngtcp2_crypto_gnutls.h>

#include <boost/asio/ip/address.hpp>

namespace qz::quic {
namespace {

constexpr char protocol[] = "qzandrel-1";
constexpr char priorities[] =
    "NONE:+VERS-TLS1.3:+AEAD:+AES-256-GCM:+AES-128-GCM:+CHACHA20-POLY1305:+GROUP-X25519:+GROUP-SECP256R1:"
    "+GROUP-SECP384R1:+SIGN-ALL:+CTYPE-X509:%DISABLE_TLS13_COMPAT_MODE";

gnutls_datum_t datum(std::string_view bytes) {
    return {reinterpret_cast<unsigned char*>(const_cast<char*>(bytes.data())), unsigned(bytes.size())};
}

Credentials new_credentials() {
    gnutls_certificate_credentials_t credentials = nullptr;
    gnutls_certificate_allocate_credentials(&credentials);
    return {credentials, gnutls_certificate_free_credentials};
}

bool is_ip(const std::string& name) {
    boost::system::error_code error;
    boost::asio::ip::make_address(name, error);
    return !error;
}

}  // namespace

Result<Credentials> trust_only(ByteView certificate) {
    auto credentials = new_credentials();
    const auto der = datum(as_text(certificate));
    const int taken = gnutls_certificate_set_x509_trust_mem(credentials.get(), &der, GNUTLS_X509_FMT_DER);
    if (taken < 0) return fail(gnutls_strerror(taken));
    return credentials;
}

Result<Credentials> identity(ByteView certificate, std::string_view private_key_pem) {
    auto credentials = new_credentials();
    gnutls_x509_crt_t crt = nullptr;
    gnutls_x509_privkey_t key = nullptr;
    gnutls_x509_crt_init(&crt);
    gnutls_x509_privkey_init(&key);
    const auto der = datum(as_text(certificate)), pem = datum(private_key_pem);
    int done = gnutls_x509_crt_import(crt, &der, GNUTLS_X509_FMT_DER);
    if (done >= 0) done = gnutls_x509_privkey_import(key, &pem, GNUTLS_X509_FMT_PEM);
    if (done >= 0) done = gnutls_certificate_set_x509_key(credentials.get(), &crt, 1, key);
    gnutls_x509_crt_deinit(crt);
    gnutls_x509_privkey_deinit(key);
    if (done < 0) return fail(gnutls_strerror(done));
    return credentials;
}

TlsSession::TlsSession(Credentials credentials, std::string server_name, ngtcp2_crypto_conn_ref* connection)
    : credentials_(std::move(credentials)), server_name_(std::move(server_name)) {
    const bool client = !server_name_.empty();
    gnutls_init(&session_, client ? GNUTLS_CLIENT : GNUTLS_SERVER | GNUTLS_NO_AUTO_SEND_TICKET);
    gnutls_priority_set_direct(session_, priorities, nullptr);
    if (client)
        ngtcp2_crypto_gnutls_configure_client_session(session_);
    else
        ngtcp2_crypto_gnutls_configure_server_session(session_);
    gnutls_session_set_ptr(session_, connection);
    gnutls_credentials_set(session_, GNUTLS_CRD_CERTIFICATE, credentials_.get());
    const auto name = datum(protocol);
    gnutls_alpn_set_protocols(session_, &name, 1, GNUTLS_ALPN_MANDATORY);
    if (!client) return;
    // There is one certificate to trust, whatever this PC's clock says of its dates.
    gnutls_session_set_verify_cert(session_, server_name_.c_str(),
                                   GNUTLS_VERIFY_DISABLE_TIME_CHECKS | GNUTLS_VERIFY_DISABLE_TRUSTED_TIME_CHECKS);
    if (!is_ip(server_name_))
        gnutls_server_name_set(session_, GNUTLS_NAME_DNS, server_name_.data(), server_name_.size());
}

bool TlsSession::protocol_agreed() const {
    gnutls_datum_t chosen;
    return gnutls_alpn_get_selected_protocol(session_, &chosen) >= 0;
}

}  // namespace qz::quic
