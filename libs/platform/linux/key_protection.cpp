#include "libs/platform/key_protection.h"

#include "libs/base/file.h"
#include "libs/platform/folders.h"
#include "libs/platform/linux/crypto_module.h"
#include "libs/platform/module.h"

#include <mutex>

#include <sys/stat.h>
#include <unistd.h>

#include <fmt/format.h>

namespace sorvek {

namespace {

    constexpr std::string_view prefix = "protected:v1:"; // then what sorvek_encrypt makes
    constexpr std::size_t key_size = 32;

    // Makes the key file unless it is there. Another process may do so at the same time: then its key counts.
    Result<> make_key_file(std::filesystem::path const& path)
    {
        if (auto made = make_private_folder(path.parent_path()); !made)
            return made;
        std::string key(key_size, '\0');
        if (getentropy(key.data(), key_size) != 0)
            return fail(system_error_text(errno));

        auto made = write_new_file(path, key, S_IRUSR | S_IWUSR);
        if (!made && made.error().kind == Error::Kind::AlreadyExists)
            return {};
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

    template<typename Function>
    Result<Function*> crypto_function(char const* name)
    {
        auto const function = module_function("crypto", name);
        if (!function)
            return std::unexpected(function.error());
        return reinterpret_cast<Function*>(*function);
    }

}

bool is_protected(std::string_view text) { return text.starts_with(prefix); }

Result<std::string> protect(std::string_view secret)
{
    static auto const encrypt = crypto_function<decltype(sorvek_encrypt)>("sorvek_encrypt");
    if (!encrypt)
        return std::unexpected(encrypt.error());
    auto const key = machine_key(true);
    if (!key)
        return key;
    std::string text;
    if (!(*encrypt)(*key, secret, text))
        return fail("encrypting failed");
    return std::string(prefix) + text;
}

Result<std::string> unprotect(std::string_view text)
{
    if (!is_protected(text))
        return fail(Error::Kind::Malformed, "not a protected text");
    static auto const decrypt = crypto_function<decltype(sorvek_decrypt)>("sorvek_decrypt");
    if (!decrypt)
        return std::unexpected(decrypt.error());
    auto const key = machine_key(false);
    if (!key)
        return key;
    std::string secret;
    if (!(*decrypt)(*key, text.substr(prefix.size()), secret))
        return fail(Error::Kind::Malformed, "damaged, or protected by another user or machine");
    return secret;
}

}
