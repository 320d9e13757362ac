#include "libs/platform/key_protection.h"

#include "libs/base/file.h"
#include "libs/platform/folders.h"

#include <memory>
#include <mutex>
#include <optional>

#include <fcntl.h>
#include <openssl/evp.h>
#include <openssl/rand.h>
#include <unistd.h>

#include <fmt/format.h>

namespace sorvek {

namespace {

    constexpr std::string_view prefix = "protected:v1:"; // then Base64 of nonce, encrypted bytes and tag
    constexpr std::size_t key_size = 32;                 // AES-256-GCM
    constexpr std::size_t nonce_size = 12;
    constexpr std::size_t tag_size = 16;

    unsigned char const* bytes(std::string_view text) { return reinterpret_cast<unsigned char const*>(text.data()); }
    unsigned char* bytes(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

    // Makes the key file unless it is there. Two processes may try at once: whoever links first has made it.
    Result<> make_key_file(std::filesystem::path const& path)
    {
        std::error_code error;
        std::filesystem::create_directories(path.parent_path(), error);
        std::string key(key_size, '\0');
        if (RAND_bytes(bytes(key), key_size) != 1)
            return fail("no random bytes");

        auto aside = path.string() + ".XXXXXX";
        FileDescriptor const file { mkostemp(aside.data(), O_CLOEXEC) }; // mode 0600
        if (!file)
            return fail(Error::Kind::Unavailable, fmt::format("{}: {}", path.string(), system_error_text(errno)));
        auto made = write_all(file.get(), key);
        if (made && (fsync(file.get()) != 0 || (link(aside.c_str(), path.c_str()) != 0 && errno != EEXIST)))
            made = fail(Error::Kind::Unavailable, fmt::format("{}: {}", path.string(), system_error_text(errno)));
        unlink(aside.c_str());
        return made;
    }

    // The key stays in memory: losing the file while the program runs costs nothing.
    Result<std::string> machine_key(bool may_make_it)
    {
        static std::mutex mutex;
        static std::filesystem::path path_of_key;
        static std::string key;

        auto const folder = config_folder();
        if (!folder)
            return std::unexpected(folder.error());
        auto const path = *folder / "protection.key";
        std::lock_guard const lock { mutex };
        if (path == path_of_key)
            return key;
        auto read = read_file(path, 4096);
        if (!read && read.error().kind == Error::Kind::NotFound && may_make_it) {
            if (auto const made = make_key_file(path); !made)
                return std::unexpected(made.error().with_context("making the protection key"));
            read = read_file(path, 4096);
        }
        if (read && read->size() != key_size)
            return fail(Error::Kind::Malformed, fmt::format("{} is damaged: remove it", path.string()));
        if (read) {
            key = *read;
            path_of_key = path;
        }
        return read;
    }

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

bool is_protected(std::string_view text) { return text.starts_with(prefix); }

Result<std::string> protect(std::string_view secret)
{
    auto const key = machine_key(true);
    if (!key)
        return key;
    std::string data(nonce_size + secret.size() + tag_size, '\0');
    auto* const encrypted = bytes(data) + nonce_size;
    int count = 0;
    int rest = 0;
    if (RAND_bytes(bytes(data), nonce_size) != 1)
        return fail("no random bytes");
    auto const cipher = start_cipher(*key, data, 1);
    if (!cipher
        || EVP_EncryptUpdate(cipher.get(), encrypted, &count, bytes(secret), static_cast<int>(secret.size())) != 1
        || EVP_EncryptFinal_ex(cipher.get(), encrypted + count, &rest) != 1
        || EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, tag_size, encrypted + secret.size()) != 1)
        return fail("encrypting failed");
    return std::string(prefix) + to_base64(data);
}

Result<std::string> unprotect(std::string_view text)
{
    auto data = is_protected(text) ? from_base64(text.substr(prefix.size())) : std::nullopt;
    if (!data || data->size() < nonce_size + tag_size)
        return fail(Error::Kind::Malformed, "not a protected text");
    auto const key = machine_key(false);
    if (!key)
        return key;
    std::string secret(data->size() - nonce_size - tag_size, '\0');
    auto const* const encrypted = bytes(*data) + nonce_size;
    auto* const tag = bytes(*data) + nonce_size + secret.size();
    int count = 0;
    int rest = 0;
    auto const cipher = start_cipher(*key, *data, 0);
    if (!cipher
        || EVP_DecryptUpdate(cipher.get(), bytes(secret), &count, encrypted, static_cast<int>(secret.size())) != 1
        || EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, tag_size, tag) != 1
        || EVP_DecryptFinal_ex(cipher.get(), bytes(secret) + count, &rest) != 1)
        return fail(Error::Kind::Malformed, "protected by another user or machine");
    return secret;
}

}
