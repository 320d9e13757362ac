#include "libs/platform/http.h"

#include "libs/base/text.h"
#include "libs/platform/linux/http_module.h"
#include "libs/platform/module.h"

#include <arpa/inet.h>

#include <fmt/format.h>

namespace sorvek {

std::expected<HttpAnswer, HttpError> http_request(
    HttpRequest const& request, HttpReceiver const& receiver, std::stop_token stop)
{
    static auto const function = module_function("http", "sorvek_http_request");
    if (!function)
        return std::unexpected(
            HttpError { HttpError::Stage::Build, HttpError::Cause::Failed, function.error().full_text() });
    std::expected<HttpAnswer, HttpError> result;
    reinterpret_cast<decltype(&sorvek_http_request)> (*function)(request, receiver, stop, result);
    return result;
}

std::expected<std::pair<HttpAnswer, std::string>, HttpError> http_text(
    HttpRequest const& request, std::size_t limit, std::stop_token stop)
{
    std::string text;
    HttpReceiver const receiver {
        .data =
            [&](std::span<char const> piece) {
                if (piece.size() > limit - text.size())
                    return false;
                text.append(piece.data(), piece.size());
                return true;
            },
    };
    auto answer = http_request(request, receiver, std::move(stop));
    if (answer)
        return std::pair { std::move(*answer), std::move(text) };
    if (answer.error().cause == HttpError::Cause::Refused)
        answer.error().message = fmt::format("the answer is longer than {} bytes", limit);
    return std::unexpected(std::move(answer.error()));
}

bool is_loopback_url(std::string_view url)
{
    auto const scheme = url.find("://");
    if (scheme == url.npos || scheme == 0)
        return false;
    auto host = url.substr(scheme + 3);
    host = host.substr(0, host.find_first_of("/\\?#"));
    host = host.substr(host.rfind('@') + 1); // npos + 1 is 0: without a user all of it.
    if (host.starts_with('[')) {
        in6_addr address {};
        auto const number = std::string(host.substr(1, host.find(']') - 1));
        return inet_pton(AF_INET6, number.c_str(), &address) == 1 && IN6_IS_ADDR_LOOPBACK(&address);
    }
    auto const name = to_ascii_lower(host.substr(0, host.find(':')));
    in_addr address {};
    return name == "localhost" || name.ends_with(".localhost")
        || (inet_aton(name.c_str(), &address) != 0 && ntohl(address.s_addr) >> 24 == 127);
}

}
