#include "libs/platform/http.h"

#include "libs/platform/fake/hub.h"
#include "libs/platform/sha256.h"

#include <gtest/gtest.h>

using namespace sorvek;
using namespace std::chrono_literals;
using Stage = HttpError::Stage;
using Cause = HttpError::Cause;

class Http : public testing::Test {
protected:
    Http() { write_file(folder / "file", "twelve bytes").value(); }

    static HttpRequest request(std::string url)
    {
        return { .url = std::move(url), .headers = { "Authorization: Bearer key" }, .use_proxy = false };
    }

    TemporaryFolder folder;
};

TEST_F(Http, GivesEveryStatusAsAnAnswer)
{
    FakeHub const hub { folder.path(), { "status:404", "ok" } };
    int heads = 0;
    auto const missing = http_request(request(hub.downloads + "/file"),
        { .head = [&](HttpAnswer const& answer) { return ++heads, answer.status == 404 && answer.length == 0U; } }, {});
    ASSERT_TRUE(missing) << missing.error().message;
    EXPECT_EQ(heads, 1); // Also without a body.

    auto const found = http_text(request(hub.downloads + "/file"), 12, {});
    ASSERT_TRUE(found) << found.error().message;
    EXPECT_EQ(found->second, "twelve bytes");
    EXPECT_EQ(found->first.version, "HTTP/1.1");
    EXPECT_EQ(found->first.length, 12U);
    EXPECT_EQ(found->first.headers.at("content-type"), "application/octet-stream");
}

TEST_F(Http, FollowsRedirectsIfAsked)
{
    FakeHub const hub { folder.path() };
    auto asked = request(hub.address + "/org/name/resolve/main/file");
    auto const answer = http_text(asked, 100, {});
    ASSERT_TRUE(answer) << answer.error().message;
    EXPECT_EQ(answer->second, "twelve bytes");
    asked.follow_redirects = false;
    auto const redirect = http_text(asked, 100, {});
    ASSERT_TRUE(redirect) << redirect.error().message;
    EXPECT_EQ(redirect->first.status, 302);
    EXPECT_EQ(redirect->first.headers.at("x-repo-commit"), "main");
}

TEST_F(Http, TellsWhatWentWrong)
{
    FakeHub const hub { folder.path(), { "ok", "break:5", "stall:5" } };
    auto const file = request(hub.downloads + "/file");
    auto header = file;
    header.headers = { "Name: value\r\nOther: value" };
    auto silent = file;
    silent.silence_limit = 100ms;
    struct Case {
        char const* name;
        HttpRequest request;
        std::size_t limit;
        Stage stage;
        Cause cause;
    };
    Case const cases[] = {
        { "another protocol", request("file:///etc/passwd"), 100, Stage::Build, Cause::Failed },
        { "a line feed in a header", header, 100, Stage::Build, Cause::Failed },
        { "nobody there", request("http://127.0.0.1:1/"), 100, Stage::Connect, Cause::Failed },
        { "too long", file, 11, Stage::Body, Cause::Refused },
        { "broken off", file, 100, Stage::Body, Cause::Failed },
        { "silent", silent, 100, Stage::Body, Cause::TimedOut },
    };
    for (auto const& c : cases) {
        auto const answer = http_text(c.request, c.limit, {});
        ASSERT_FALSE(answer) << c.name;
        EXPECT_EQ(answer.error().stage, c.stage) << c.name << ": " << answer.error().message;
        EXPECT_EQ(answer.error().cause, c.cause) << c.name << ": " << answer.error().message;
        EXPECT_NE(answer.error().message, "") << c.name;
    }
}

TEST_F(Http, EndsWhenAsked)
{
    FakeHub const hub { folder.path(), { "stall:5" } };
    std::stop_source stop;
    int ticks = 0;
    auto const answer = http_request(
        request(hub.downloads + "/file"), { .tick = [&] { ++ticks, stop.request_stop(); } }, stop.get_token());
    ASSERT_FALSE(answer);
    EXPECT_EQ(answer.error().cause, Cause::Cancelled);
    EXPECT_EQ(ticks, 1);
}

TEST_F(Http, PassesOnWhatTheReceiverThrows)
{
    FakeHub const hub { folder.path() };
    auto const throws = [](auto) -> bool { throw std::runtime_error("full"); };
    EXPECT_THROW((void)http_request(request(hub.downloads + "/file"), { .data = throws }, {}), std::runtime_error);
}

TEST(HttpAddress, KnowsThisMachine)
{
    for (auto const* const url : { "http://localhost", "HTTPS://LocalHost:8080/v1", "http://a.localhost/",
             "http://127.0.0.2", "http://user:key@127.0.0.1:1?x", "http://[::1]:11434/v1" })
        EXPECT_TRUE(is_loopback_url(url)) << url;
    for (auto const* const url : { "", "localhost:8080", "http://[::ffff:127.0.0.1]/", "http://10.0.0.5",
             "http://localhost.org", "http://example.org/@localhost", "http://example.org?http://localhost" })
        EXPECT_FALSE(is_loopback_url(url)) << url;
}

TEST(Sha256, HashesPieces)
{
    Sha256 digest;
    for (std::string_view const piece : { "a", "", "bc" })
        digest.add(piece);
    EXPECT_EQ(digest.hex(), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
}
