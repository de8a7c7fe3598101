#pragma once

#include "engine/net/Wire.h"

#include <memory>

struct evp_cipher_ctx_st;
struct ssl_ctx_st;
struct ssl_st;

namespace engine::net {

using TlsContext = std::shared_ptr<ssl_ctx_st>;

// A server is known by an Ed25519 key. The secret is its 32 bytes, and the public half is hexadecimal text.
TlsContext ServerContext(std::string_view secret);
std::string PublicKeyOf(std::string_view secret);

// One end of an encrypted link: TLS 1.3 for the stream, through memory buffers, and AES-GCM for datagrams, under keys that are
// exported from the handshake.
class Tls {
public:
    static constexpr size_t MostSealBytes = 26;  // that sealing adds to a datagram

    Tls();  // a client's, with its first words waiting in the output
    explicit Tls(const TlsContext& server);

    // Goes on with the handshake, and appends what can be read. False: the stream was changed, or is no TLS.
    bool Read(ByteView received, Bytes& plain);
    Bytes TakeOutput();
    bool IsEstablished() const { return sealer_ != nullptr; }

    // Once it is established.
    std::string ServerKey() const;  // whose secret the server has proved to hold
    void Write(ByteView plain);
    Bytes Seal(ByteView plain);
    std::optional<Bytes> Unseal(ByteView datagram);  // none: changed, repeated or very old

private:
    void Begin(ssl_ctx_st* context);
    void ExportKeys();

    std::shared_ptr<ssl_st> ssl_;
    std::shared_ptr<evp_cipher_ctx_st> sealer_, unsealer_;
    uint64_t lastSealed_ = 0;
    uint64_t newest_ = 0, seen_ = 0;  // a sliding window against replays: bit n stands for the datagram `newest_ - n`
};

}  // namespace engine::net
