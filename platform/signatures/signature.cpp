// Signatures, checked by libsodium.

#include "platform/signature.h"

#include <sodium.h>

namespace platform {

// Verifies a detached signature with libsodium. The chain stops at the first failure: lengths are
// checked before the library reads through bare pointers, and key is filled before it is used.
// sodium_init gives 1 if it ran before, hence >= 0.
bool IsSignedBy(std::string_view publicKey, std::string_view message, std::string_view signature)
{
    const auto bytesOf = [](std::string_view text) { return reinterpret_cast<const unsigned char*>(text.data()); };
    unsigned char key[crypto_sign_PUBLICKEYBYTES];
    return sodium_init() >= 0 && publicKey.size() == 2 * sizeof key && signature.size() == crypto_sign_BYTES
        && sodium_hex2bin(key, sizeof key, publicKey.data(), publicKey.size(), nullptr, nullptr, nullptr) == 0
        && crypto_sign_verify_detached(bytesOf(signature), bytesOf(message), message.size(), key) == 0;
}

}
