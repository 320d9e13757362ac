#include "src/catalog/catalog.h"

#include <gtest/gtest.h>

using namespace sorvek;

TEST(Catalog, Languages)
{
    for (auto const* known : { "en", "nb", "yue", "he", "fil", "haw" })
        EXPECT_TRUE(is_catalog_language(known)) << known;
    // Only what normalising gives is looked up, and the language detector's further languages can't be transcribed.
    for (auto const* unknown : { "", "EN", "no", "pt-BR", "gv", "xx" })
        EXPECT_FALSE(is_catalog_language(unknown)) << unknown;
}
