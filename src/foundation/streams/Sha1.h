// The SHA-1 digest (FIPS 180-4). It names and derives things here; it protects nothing.
#pragma once

#include <cstddef>
#include <cstdint>

namespace zell {

// Writes the 20 bytes of the digest to `out`.
void Sha1(const char* data, size_t length, uint8_t* out);

// Writes 40 lower-case hexadecimal digits and a zero byte to `out`.
void Sha1ToHex(const uint8_t* digest, char* out);

}  // namespace zell
