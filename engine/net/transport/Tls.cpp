/*
 * Runs TLS without a socket: Read feeds received bytes to OpenSSL through a memory buffer, and
 * TakeOutput collects what has to go to the other side, also during the handshake. The Read that
 * completes the handshake derives two more keys, one for each direction. Seal and Unseal use these
 * for datagrams, apart from the stream, and so must not be called before IsEstablished. Each
 * datagram carries a counter, which is its nonce and also lets the receiver recognize repeats.
 */
#include "engine/net/transport/Tls.h"

#include "engine/hosting/Secrets.h"

#include <openssl/err.h>
#include <openssl/ssl.h>

namespace engine::net {

namespace {

// The size of an Ed25519 public key and of an AES-256 key alike.
constexpr size_t KeySize = 32, TagSize = 16;
using Key = std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)>;

// OpenSSL keeps its errors in a queue for each thread. It is emptied here, or a leftover would
// spoil the verdict on a later call.
void Expect(bool worked) {
    if (worked) return;
    const char* reason = ERR_reason_error_string(ERR_get_error());
    ERR_clear_error();
    throw std::runtime_error(std::string("encryption failed: ") + (reason ? reason : "no reason given"));
}

// Throws unless the secret has exactly the 32 bytes of an Ed25519 key.
Key KeyFrom(std::string_view secret) {
    Key key(
        EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, reinterpret_cast<const uint8_t*>(secret.data()), secret.size()),
        EVP_PKEY_free);
    Expect(key != nullptr);
    return key;
}

std::string PublicHalf(const EVP_PKEY* key) {
    std::string bytes(KeySize, 0);
    size_t size = bytes.size();
    // The type is checked as well as the size, since other kinds of key also have 32 bytes. A
    // missing or foreign key gives empty text.
    const bool fits = key && EVP_PKEY_get_id(key) == EVP_PKEY_ED25519 &&
                      EVP_PKEY_get_raw_public_key(key, reinterpret_cast<uint8_t*>(bytes.data()), &size) == 1;
    return fits ? Secrets::ToHex(bytes) : "";
}

TlsContext MakeContext(const SSL_METHOD* method) {
    const TlsContext context(SSL_CTX_new(method), SSL_CTX_free);
    Expect(context && SSL_CTX_set_min_proto_version(context.get(), TLS1_3_VERSION));
    // Both ends are ours. A system may prefer a curve that makes a handshake several times as slow.
    Expect(SSL_CTX_set1_groups_list(context.get(), "X25519"));
    // Idle connections give their buffers back, which counts on a server with many links.
    SSL_CTX_set_mode(context.get(), SSL_MODE_RELEASE_BUFFERS);
    // With neither cache nor tickets no session is resumed: every connection makes a full
    // handshake, in which the server proves its key.
    SSL_CTX_set_session_cache_mode(context.get(), SSL_SESS_CACHE_OFF);
    SSL_CTX_set_num_tickets(context.get(), 0);
    return context;
}

// Each direction has a key of its own, so a counter makes a nonce.
void SetNonce(EVP_CIPHER_CTX* cipher, uint64_t counter) {
    // The counter fills the first 8 bytes in the machine's own byte order, which both ends must
    // therefore share. The last 4 stay 0.
    uint8_t nonce[12] = {};
    std::memcpy(nonce, &counter, sizeof(counter));
    Expect(EVP_CipherInit_ex(cipher, nullptr, nullptr, nullptr, nonce, -1));
}

}  // namespace

std::string PublicKeyOf(std::string_view secret) { return PublicHalf(KeyFrom(secret).get()); }

// The certificate only carries the key: clients look at nothing else in it.
TlsContext ServerContext(std::string_view secret) {
    const Key key = KeyFrom(secret);
    const std::unique_ptr<X509, decltype(&X509_free)> certificate(X509_new(), X509_free);
    X509* const self = certificate.get();
    const TlsContext context = MakeContext(TLS_server_method());
    // The certificate begins and ends at the present moment, as its dates don't matter. Ed25519
    // does its own hashing, so the signature must be given no digest. The context holds references
    // of its own to both certificate and key, which may be released here.
    Expect(self && X509_gmtime_adj(X509_getm_notBefore(self), 0) && X509_gmtime_adj(X509_getm_notAfter(self), 0) &&
           X509_set_pubkey(self, key.get()) && X509_sign(self, key.get(), nullptr) &&
           SSL_CTX_use_certificate(context.get(), self) && SSL_CTX_use_PrivateKey(context.get(), key.get()));
    return context;
}

Tls::Tls() {
    // Shared by all clients of the process. If making it throws, the next client tries again.
    static const TlsContext context = MakeContext(TLS_client_method());
    Begin(context.get());
    SSL_set_connect_state(ssl_.get());
    // It can't finish yet: it writes the client's first message and stops for want of an answer,
    // so the result is not looked at.
    SSL_do_handshake(ssl_.get());
}

Tls::Tls(const TlsContext& server) {
    Begin(server.get());
    SSL_set_accept_state(ssl_.get());
}

void Tls::Begin(SSL_CTX* context) {
    ssl_.reset(SSL_new(context), SSL_free);
    Expect(ssl_ != nullptr);
    // The SSL object now owns both buffers and frees them. An empty one asks for a retry instead
    // of reporting an end, which Read relies on.
    SSL_set_bio(ssl_.get(), BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
    Expect(SSL_get_rbio(ssl_.get()) && SSL_get_wbio(ssl_.get()));
}

bool Tls::Read(ByteView received, Bytes& plain) {
    ERR_clear_error();
    BIO_write(SSL_get_rbio(ssl_.get()), received.data(), static_cast<int>(received.size()));
    uint8_t buffer[4096];
    int count = 0;
    while ((count = SSL_read(ssl_.get(), buffer, sizeof(buffer))) > 0) plain.insert(plain.end(), buffer, buffer + count);
    // Wanting more input is the normal end of the loop. Anything else ends the stream, an orderly
    // close by the other side included; what was decrypted before that is still in `plain`.
    const bool isSound = SSL_get_error(ssl_.get(), count) == SSL_ERROR_WANT_READ;
    ERR_clear_error();
    // Happens once, since the export is what makes IsEstablished true.
    if (isSound && !IsEstablished() && SSL_is_init_finished(ssl_.get())) ExportKeys();
    return isSound;
}

void Tls::ExportKeys() {
    constexpr std::string_view Label = "EXPORTER-city-datagrams";
    uint8_t keys[2][KeySize];  // the client's, the server's
    Expect(SSL_export_keying_material(ssl_.get(), keys[0], sizeof(keys), Label.data(), Label.size(), nullptr, 0, 0) == 1);
    const auto cipherFor = [](const uint8_t* key, bool seals) {
        const std::shared_ptr<EVP_CIPHER_CTX> cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
        Expect(cipher && EVP_CipherInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, key, nullptr, seals));
        return cipher;
    };
    // As an index it is 0 or 1: a server opens with keys[0], the client's, and seals with keys[1].
    // On a client it is the other way round.
    const bool isServer = SSL_is_server(ssl_.get());
    unsealer_ = cipherFor(keys[!isServer], /*seals=*/false);
    // Set last, because IsEstablished looks at it: if either cipher fails, the link doesn't count
    // as established.
    sealer_ = cipherFor(keys[isServer], /*seals=*/true);
    // The ciphers have their own copies. A plain memset could be optimized away.
    OPENSSL_cleanse(keys, sizeof(keys));
}

std::string Tls::ServerKey() const {
    // Borrowed, so it isn't freed. It is null until the server's certificate has arrived.
    const X509* certificate = SSL_get0_peer_certificate(ssl_.get());
    return certificate ? PublicHalf(X509_get0_pubkey(certificate)) : "";
}

// It fails only on a stream that `Read` has found broken, and whose connection is closed.
void Tls::Write(ByteView plain) {
    if (SSL_write(ssl_.get(), plain.data(), static_cast<int>(plain.size())) <= 0) ERR_clear_error();
}

Bytes Tls::TakeOutput() {
    BIO* const output = SSL_get_wbio(ssl_.get());
    Bytes bytes(BIO_ctrl_pending(output));
    if (!bytes.empty()) BIO_read(output, bytes.data(), static_cast<int>(bytes.size()));
    return bytes;
}

// The counter as a varint, the cipher text, the tag.
Bytes Tls::Seal(ByteView plain) {
    NetWriter counter;
    // Counts from 1 and never repeats under one key, which GCM depends on.
    counter.WriteVarint(++lastSealed_);
    Bytes sealed = counter.Take();
    sealed.resize(sealed.size() + plain.size() + TagSize);
    // With a counter of one byte, 100 bytes become 117: the cipher text starts at 1 and the tag at
    // 101.
    uint8_t* const tag = sealed.data() + sealed.size() - TagSize;
    SetNonce(sealer_.get(), lastSealed_);
    int count = 0;
    // GCM doesn't pad, so the final step writes no bytes over the tag's place. The tag exists only
    // after it.
    Expect(EVP_CipherUpdate(sealer_.get(), tag - plain.size(), &count, plain.data(), static_cast<int>(plain.size())) &&
           EVP_CipherFinal_ex(sealer_.get(), tag, &count) &&
           EVP_CIPHER_CTX_ctrl(sealer_.get(), EVP_CTRL_GCM_GET_TAG, TagSize, tag));
    return sealed;
}

std::optional<Bytes> Tls::Unseal(ByteView datagram) {
    constexpr uint64_t Window = 64;
    NetReader in(datagram);
    uint64_t counter = 0;
    try {
        counter = in.ReadVarint();
    } catch (const BadMessage&) {
        return std::nullopt;
    }
    const bool isNewest = counter > newest_;
    if (in.Remaining() <= TagSize) return std::nullopt;
    // With 100 as the newest, 37 is 63 behind and its bit is looked up, while 36 is too old. The
    // distance is tested first, as a shift by 64 or more is undefined.
    if (!isNewest && (newest_ - counter >= Window || seen_ >> (newest_ - counter) & 1)) return std::nullopt;

    const ByteView text = in.ReadBytes(in.Remaining() - TagSize), tag = in.ReadBytes(TagSize);
    Bytes plain(text.size());
    SetNonce(unsealer_.get(), counter);
    int count = 0;
    // The tag is compared in the final step. Until that succeeds, the decrypted bytes are not
    // handed out and the window stays as it was, or a forged high counter would shut out genuine
    // datagrams.
    if (!EVP_CipherUpdate(unsealer_.get(), plain.data(), &count, text.data(), static_cast<int>(text.size())) ||
        !EVP_CIPHER_CTX_ctrl(unsealer_.get(), EVP_CTRL_GCM_SET_TAG, TagSize, const_cast<uint8_t*>(tag.data())) ||
        EVP_CipherFinal_ex(unsealer_.get(), plain.data(), &count) <= 0) {
        return std::nullopt;
    }
    if (isNewest) {
        // From 100 to 103 the bits move up by 3: bit 3 now stands for 100, and 101 and 102 may
        // still come. A jump of 64 or more leaves nothing to remember.
        seen_ = counter - newest_ < Window ? seen_ << (counter - newest_) : 0;
        newest_ = counter;
    }
    // Bit 0 for the newest, a higher one for a latecomer.
    seen_ |= uint64_t{1} << (newest_ - counter);
    return plain;
}

}  // namespace engine::net
