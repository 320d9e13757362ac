#include "engine/gguf.h"
#include <gtest/gtest.h>
#include <sstream>

namespace ostrel {
namespace {

    std::string number(std::uint64_t value, std::size_t size = 8)
    {
        return { reinterpret_cast<char const*>(&value), size };
    }
    std::string text(std::string const& value) { return number(value.size()) + value; }

    TEST(Gguf, RefusesHeadsThatLie)
    {
        auto const start = "GGUF" + number(3, 4);
        auto const huge = number(~0ull / 2);
        struct Case {
            char const* name;
            std::string bytes;
            ostrel_status status;
        };
        Case const cases[] = {
            { "no keys", start + number(0) + number(0), OSTREL_OK },
            { "a text value", start + number(0) + number(1) + text("k") + number(8, 4) + text("v"), OSTREL_OK },
            { "too short for a magic", "GG", OSTREL_NOT_A_MODEL_FILE },
            { "another file", "RIFF" + number(0) + number(0), OSTREL_NOT_A_MODEL_FILE },
            { "version 4", "GGUF" + number(4, 4) + number(0) + number(0), OSTREL_NOT_A_MODEL_FILE },
            { "ends in the counts", start + number(0), OSTREL_DAMAGED_FILE },
            { "claims endless keys", start + number(0) + huge, OSTREL_DAMAGED_FILE },
            { "claims endless tensors", start + huge + number(0), OSTREL_DAMAGED_FILE },
            { "a key without end", start + number(0) + number(1) + huge + "k", OSTREL_DAMAGED_FILE },
            { "an unknown type", start + number(0) + number(1) + text("k") + number(13, 4) + number(0),
                OSTREL_DAMAGED_FILE },
            { "an endless list of numbers",
                start + number(0) + number(1) + text("k") + number(9, 4) + number(4, 4) + huge, OSTREL_DAMAGED_FILE },
            { "an endless list of texts",
                start + number(0) + number(1) + text("k") + number(9, 4) + number(8, 4) + huge, OSTREL_DAMAGED_FILE },
            { "a list of lists", start + number(0) + number(1) + text("k") + number(9, 4) + number(9, 4) + number(1),
                OSTREL_DAMAGED_FILE },
            { "a tensor of many dimensions", start + number(1) + number(0) + text("t") + number(5, 4),
                OSTREL_DAMAGED_FILE },
            { "an alignment of 0",
                start + number(0) + number(1) + text("general.alignment") + number(4, 4) + number(0, 4),
                OSTREL_DAMAGED_FILE },
        };
        for (auto const& c : cases) {
            std::istringstream file(c.bytes);
            auto const head = read_gguf_head(file, c.bytes.size());
            EXPECT_EQ(head ? ostrel_status { OSTREL_OK } : head.error().status, c.status) << c.name;
        }
    }

}
}
