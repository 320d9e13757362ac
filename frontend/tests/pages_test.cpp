#include "frontend/pages.h"
#include <gtest/gtest.h>
#include <regex>

using namespace sorvek;

// A page that asks for a file the program doesn't have stays empty, and a module of another type doesn't run.
TEST(Pages, EverythingThatAPageLoadsIsThere)
{
    for (auto const* path : { "/index.html", "/src/overlay/index.html" }) {
        auto const page = pages::read(path);
        ASSERT_TRUE(page) << path;
        EXPECT_EQ(page->mime_type, "text/html");

        std::regex const reference(R"re((?:src|href)="([^"]+\.(\w+))")re");
        int scripts = 0, styles = 0;
        for (std::sregex_iterator it(page->bytes.begin(), page->bytes.end(), reference), end; it != end; ++it) {
            auto const file = pages::read((*it)[1].str());
            ASSERT_TRUE(file) << (*it)[1];
            EXPECT_FALSE(file->bytes.empty());
            (*it)[2] == "js" ? ++scripts : ++styles;
            EXPECT_EQ(file->mime_type, (*it)[2] == "js" ? "text/javascript" : "text/css");
        }
        EXPECT_GE(scripts, 1);
        EXPECT_GE(styles, 1);
    }
    EXPECT_TRUE(pages::read("/startup.js"));
    EXPECT_FALSE(pages::read("/index"));
    EXPECT_EQ(pages::serve("/")->bytes, pages::read("/index.html")->bytes);
    EXPECT_EQ(pages::serve("/assets/misspelt.js")->mime_type, "text/html");
    EXPECT_EQ(pages::serve("/src/overlay/")->bytes, pages::read("/src/overlay/index.html")->bytes);
}
