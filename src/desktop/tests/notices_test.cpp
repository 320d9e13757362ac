#include "src/desktop/notices.h"

#include <gtest/gtest.h>

using namespace sorvek;

namespace {

// Every change and what pages hear of it.
TEST(Notices, KeepOneForEachSourceAndAnnounceEveryChange)
{
    Notice const no_microphone { NoticeCode::NoMicrophone, NoticeLevel::Error, NoticeSource::Dictation, {} };
    Notice const paste { NoticeCode::PasteFailed, NoticeLevel::Warning, NoticeSource::Dictation, "gone" };
    Notice const file { NoticeCode::FileTranscriptionFailed, NoticeLevel::Error, NoticeSource::File, {} };

    Shell shell;
    raise_notice(shell, file); // Nobody could see it.
    auto const store = std::make_shared<NoticeStore>();
    shell.manage(store);
    std::vector<std::string> heard;
    auto const listening = shell.listen("notices-changed", [&](std::string const& json) { heard.push_back(json); });
    shell.run([&] {
        raise_notice(shell, no_microphone);
        raise_notice(shell, file);
        raise_notice(shell, paste);
        EXPECT_EQ(store->notices(), (std::vector { paste, file }));
        clear_notice(shell, NoticeSource::Reading);
        clear_notice(shell, NoticeSource::Dictation, NoticeCode::NoMicrophone); // An older one: paste stays.
        EXPECT_EQ(store->notices(), (std::vector { paste, file }));
        clear_notice(shell, NoticeSource::File, NoticeCode::FileTranscriptionFailed);
        clear_notice(shell, NoticeSource::Dictation);
        shell.post_to_main([&] { shell.request_exit(0); });
    });
    EXPECT_EQ(store->notices(), std::vector<Notice> {});
    ASSERT_EQ(heard.size(), 5u);
    EXPECT_EQ(heard[3],
        R"({"notices":[{"code":"PasteFailed","level":"warning","source":"dictation","detail":"gone","reason":null}],"raised":null})");
}

}
