// Encrypts and hashes with OpenSSL. A module of its own, so that only runs that need it load it: nothing here uses the
// program's libraries.

#include "libs/platform/linux/crypto_module.h"

#include <memory>
#include <optional>

#include <openssl/evp.h>
#include <openssl/rand.h>

namespace {

constexpr std::size_t nonce_size = 12;
constexpr std::size_t tag_size = 16;

unsigned char const* bytes(std::string_view text) { return reinterpret_cast<unsigned char const*>(text.data()); }
unsigned char* bytes(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

using Cipher = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

// `encrypts` 1 or 0, as OpenSSL has it.
Cipher start_cipher(std::string_view key, std::string_view nonce, int encrypts)
{
    static EVP_CIPHER* const algorithm = EVP_CIPHER_fetch(nullptr, "AES-256-GCM", nullptr);
    Cipher cipher { EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free };
    if (!cipher || EVP_CipherInit_ex2(cipher.get(), algorithm, bytes(key), bytes(nonce), encrypts, nullptr) != 1)
        return { nullptr, EVP_CIPHER_CTX_free };
    return cipher;
}

std::string to_base64(std::string_view data)
{
    std::string text((data.size() + 2) / 3 * 4 + 1, '\0'); // OpenSSL ends it with a NUL.
    EVP_EncodeBlock(bytes(text), bytes(data), static_cast<int>(data.size()));
    text.pop_back();
    return text;
}

std::optional<std::string> from_base64(std::string_view text)
{
    std::string data(text.size() / 4 * 3, '\0');
    if (text.size() % 4 != 0 || EVP_DecodeBlock(bytes(data), bytes(text), static_cast<int>(text.size())) < 0)
        return {};
    for (int i = 0; i < 2 && text.ends_with('='); ++i) { // OpenSSL counts what stands for nothing.
        text.remove_suffix(1);
        data.pop_back();
    }
    return data;
}

}

bool sorvek_encrypt(std::string_view key, std::string_view secret, std::string& text)
{
    std::string data(nonce_size + secret.size() + tag_size, '\0');
    auto* const encrypted = bytes(data) + nonce_size;
    int count = 0;
    int rest = 0;
    if (RAND_bytes(bytes(data), nonce_size) != 1)
        return false;
    auto const cipher = start_cipher(key, data, 1);
    if (!cipher
        || EVP_EncryptUpdate(cipher.get(), encrypted, &count, bytes(secret), static_cast<int>(secret.size())) != 1
        || EVP_EncryptFinal_ex(cipher.get(), encrypted + count, &rest) != 1
        || EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, tag_size, encrypted + secret.size()) != 1)
        return false;
    text = to_base64(data);
    return true;
}

bool sorvek_decrypt(std::string_view key, std::string_view text, std::string& secret)
{
    auto data = from_base64(text);
    if (!data || data->size() < nonce_size + tag_size)
        return false;
    secret.resize(data->size() - nonce_size - tag_size);
    auto const* const encrypted = bytes(*data) + nonce_size;
    auto* const tag = bytes(*data) + nonce_size + secret.size();
    int count = 0;
    int rest = 0;
    auto const cipher = start_cipher(key, *data, 0);
    return cipher
        && EVP_DecryptUpdate(cipher.get(), bytes(secret), &count, encrypted, static_cast<int>(secret.size())) == 1
        && EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, tag_size, tag) == 1
        && EVP_DecryptFinal_ex(cipher.get(), bytes(secret) + count, &rest) == 1;
}

void* sorvek_sha256_start()
{
    auto* const digest = EVP_MD_CTX_new();
    if (digest && EVP_DigestInit_ex2(digest, EVP_sha256(), nullptr) == 1)
        return digest;
    EVP_MD_CTX_free(digest);
    return nullptr;
}

void sorvek_sha256_add(void* digest, std::span<char const> piece)
{
    EVP_DigestUpdate(static_cast<EVP_MD_CTX*>(digest), piece.data(), piece.size());
}

void sorvek_sha256_end(void* digest, std::array<unsigned char, 32>& result)
{
    EVP_DigestFinal_ex(static_cast<EVP_MD_CTX*>(digest), result.data(), nullptr);
}

void sorvek_sha256_release(void* digest) { EVP_MD_CTX_free(static_cast<EVP_MD_CTX*>(digest)); }
