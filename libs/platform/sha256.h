#pragma once
#include <memory>
#include <span>
#include <string>

namespace sorvek {

// The SHA-256 digest of bytes that come in pieces.
//
//     Sha256 digest;
//     digest.add(piece);
//     if (digest.hex() != expected) …
//
// Needs the module sorvek-crypto.so: without it every digest is empty, and so equals no other.
class Sha256 {
public:
    Sha256();
    void add(std::span<char const>);
    std::string hex(); // 64 digits, in lower case. Ends it: add nothing afterwards.

private:
    std::unique_ptr<void, void (*)(void*)> m_state;
};

}
