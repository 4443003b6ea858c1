// Signatures (Ed25519). A library of its own, vlplatformsignatures.
#pragma once

#include <string_view>

namespace platform {

#pragma GCC visibility push(default)

// The public key is 64 hexadecimal digits, the signature 64 bytes. Anything else is not valid.
bool IsSignedBy(std::string_view publicKey, std::string_view message, std::string_view signature);

#pragma GCC visibility pop

}
