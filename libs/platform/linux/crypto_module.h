#pragma once
#include <array>
#include <span>
#include <string>
#include <string_view>

// What the program calls in the module sorvek-crypto.so, found by name. They return false where OpenSSL refuses.
extern "C" {
// AES-256-GCM under a key of 32 bytes: Base64 of a random nonce, the encrypted bytes and their tag.
bool sorvek_encrypt(std::string_view key, std::string_view secret, std::string& text);
// Also false if the text was made under another key, or changed.
bool sorvek_decrypt(std::string_view key, std::string_view text, std::string& secret);

// SHA-256. The start gives null where OpenSSL refuses; whatever it gives must be released.
void* sorvek_sha256_start();
void sorvek_sha256_add(void* digest, std::span<char const>);
void sorvek_sha256_end(void* digest, std::array<unsigned char, 32>& result);
void sorvek_sha256_release(void* digest);
}
