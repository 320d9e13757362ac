#include "libs/platform/fake/user_folders.h"
#include "libs/platform/system_values.h"

#include <gtest/gtest.h>

using namespace sorvek;

TEST(SystemValues, AreReadAnew)
{
    FakeUserFolders user;
    auto const read = [] { return system_value("HKEY_CURRENT_USER", "Software\\microphone", "Value"); };
    EXPECT_EQ(read(), std::nullopt);
    user.set_system_value("HKEY_CURRENT_USER", "Software\\microphone", "Value", "Deny");
    EXPECT_EQ(read(), "Deny");
    EXPECT_EQ(system_value("HKEY_LOCAL_MACHINE", "Software\\microphone", "Value"), std::nullopt);
    write_file(*data_folder() / "system-values.json", "{").value();
    EXPECT_EQ(read(), std::nullopt);
}
