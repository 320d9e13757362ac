#include "libs/platform/sha256.h"

#include "libs/platform/linux/crypto_module.h"
#include "libs/platform/module.h"

#include <array>
#include <optional>
#include <type_traits>

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace sorvek {

namespace {

    struct Functions {
        decltype(&sorvek_sha256_start) start;
        decltype(&sorvek_sha256_add) add;
        decltype(&sorvek_sha256_end) end;
        decltype(&sorvek_sha256_release) release;
    };

    // Null without the module.
    Functions const* functions()
    {
        static auto const all = []() -> std::optional<Functions> {
            Functions found {};
            auto const find = [](char const* name, auto& function) {
                auto const address = module_function("crypto", name);
                function = address ? reinterpret_cast<std::remove_reference_t<decltype(function)>>(*address) : nullptr;
                return function != nullptr;
            };
            if (find("sorvek_sha256_start", found.start) && find("sorvek_sha256_add", found.add)
                && find("sorvek_sha256_end", found.end) && find("sorvek_sha256_release", found.release))
                return found;
            return {};
        }();
        return all ? &*all : nullptr;
    }

}

Sha256::Sha256()
    : m_state(
        functions() ? functions()->start() : nullptr, functions() ? functions()->release : [](void*) {})
{
}

void Sha256::add(std::span<char const> piece)
{
    if (m_state)
        functions()->add(m_state.get(), piece);
}

std::string Sha256::hex()
{
    if (!m_state)
        return {};
    std::array<unsigned char, 32> digest {};
    functions()->end(m_state.get(), digest);
    return fmt::format("{:02x}", fmt::join(digest, ""));
}

}
