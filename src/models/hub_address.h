#pragma once
#include <string>
#include <string_view>

namespace sorvek {

// Where models and voices are fetched from. Users who have a hub of their own name it in the environment, which is read
// once. None of these ends in a slash.

inline constexpr std::string_view public_hub_address = "https://huggingface.co";
std::string const& hub_address();             // HF_ENDPOINT, else the public hub
std::string const& direct_download_address(); // SORVEK_DOWNLOAD_URL, else an address that nobody can own

// One file of a repository: "https://huggingface.co/org/name/resolve/main/onnx/model.onnx".
std::string hub_file_url(std::string_view repo_id, std::string_view revision, std::string_view path);
// The same on any hub: what follows its address and a slash.
std::string hub_file_path(std::string_view repo_id, std::string_view revision, std::string_view path);

}
