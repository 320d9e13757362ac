#include "libs/platform/system_values.h"

#include "libs/base/file.h"
#include "libs/base/record.h"
#include "libs/platform/folders.h"

namespace sorvek {

std::optional<std::string> system_value(std::string_view root, std::string_view key, std::string_view name)
{
    auto const folder = data_folder();
    auto const text = folder ? read_file(*folder / "system-values.json") : std::unexpected(folder.error());
    auto const values = parse_json<Json>(text.value_or("null"));
    if (!values)
        return {};
    auto const* value = (*values)[std::string(root).append("\\").append(key)][name].text();
    return value ? std::optional { *value } : std::nullopt;
}

}
