#include "libs/base/file.h"
#include "libs/platform/folders.h"
#include "libs/platform/module.h"

#include <gtest/gtest.h>

using namespace sorvek;

// It lies beside the program before that needs its first module.
static auto const module_path = [] {
    auto const folder = executable_folder();
    auto path = folder / "sorvek-replaced.so";
    copy_file(folder / "sorvek-crypto.so", path, std::filesystem::copy_options::overwrite_existing);
    return path;
}();

TEST(Module, StaysThatOfTheProgramAfterAnUpdate)
{
    (void)module_function("crypto", "");
    remove(module_path);
    ASSERT_TRUE(write_file(module_path, "half of another one"));
    auto const function = module_function("replaced", "sorvek_encrypt");
    remove(module_path);
    EXPECT_TRUE(function) << function.error().message;
}
