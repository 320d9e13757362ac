#include "engine/model_file.h"
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <fmt/format.h>
#include <zlib.h>

namespace ostrel {

std::string checksum_key(std::string_view part) { return fmt::format("ostrel.crc32.{}", part); }

Result<ModelFile> ModelFile::open(std::filesystem::path const& path)
{
    std::error_code error;
    auto const status = std::filesystem::status(path, error);
    if (!std::filesystem::exists(status))
        return fail(OSTREL_FILE_NOT_FOUND);
    if (!std::filesystem::is_regular_file(status))
        return fail(OSTREL_NOT_A_MODEL_FILE, "this is no ordinary file");

    ModelFile file;
    file.m_size = std::filesystem::file_size(path, error);
    file.m_file.open(path, std::ios::binary);
    if (error || !file.m_file)
        return fail(OSTREL_FILE_NOT_FOUND, fmt::format("the file can't be opened: {}", std::strerror(errno)));
    if (file.m_size == 0)
        return fail(OSTREL_NOT_A_MODEL_FILE, "the file is empty");
    auto head = read_gguf_head(file.m_file, file.m_size);
    if (!head)
        return std::unexpected(head.error());
    file.m_head = std::move(*head);
    return file;
}

std::string ModelFile::text(std::string_view key) const
{
    auto const* const value = m_head.find(key);
    return value ? value->text().value_or("") : "";
}

std::vector<std::string> ModelFile::texts(std::string_view key) const
{
    auto const* const value = m_head.find(key);
    return value ? value->texts().value_or(std::vector<std::string> {}) : std::vector<std::string> {};
}

bool ModelFile::flag(std::string_view key) const
{
    auto const* const value = m_head.find(key);
    return value && value->boolean().value_or(false);
}

std::int64_t ModelFile::number(std::string_view key) const
{
    auto const* const value = m_head.find(key);
    return value ? value->number().value_or(0) : 0;
}

Result<> ModelFile::read_part(std::string_view name, std::function<Result<>(std::span<char const>)> const& reader)
{
    GgufHead::Tensor const* part = nullptr;
    for (auto const& tensor : m_head.tensors)
        if (tensor.name == name)
            part = &tensor;
    auto const* const checksum = m_head.find(checksum_key(name));
    if (!part || part->type != gguf_type_bytes || part->dimensions.size() != 1 || !checksum)
        return fail(OSTREL_DAMAGED_FILE, fmt::format("the file lacks the model's {}", name));

    auto left = part->dimensions[0];
    if (m_head.data_start > m_size || part->offset > m_size - m_head.data_start
        || left > m_size - m_head.data_start - part->offset)
        return fail(OSTREL_DAMAGED_FILE, "the file is incomplete");

    m_file.clear();
    m_file.seekg(static_cast<std::streamoff>(m_head.data_start + part->offset));
    std::vector<char> buffer(std::min<std::uint64_t>(left, 1 << 20));
    auto sum = crc32(0, nullptr, 0);
    while (left > 0) {
        std::span const piece(buffer.data(), std::min<std::uint64_t>(left, buffer.size()));
        if (!m_file.read(piece.data(), static_cast<std::streamsize>(piece.size())))
            return fail(OSTREL_DAMAGED_FILE, "the file can't be read to its end");
        sum = crc32(sum, reinterpret_cast<Bytef const*>(piece.data()), static_cast<uInt>(piece.size()));
        if (auto const taken = reader(piece); !taken)
            return taken;
        left -= piece.size();
    }
    if (checksum->number() != static_cast<std::int64_t>(sum))
        return fail(OSTREL_DAMAGED_FILE, fmt::format("the file is damaged: the checksum of {} is wrong", name));
    return {};
}

Result<std::string> ModelFile::read_part(std::string_view name)
{
    std::string bytes;
    auto const read = read_part(name, [&](std::span<char const> piece) -> Result<> {
        bytes.append(piece.data(), piece.size());
        return {};
    });
    if (!read)
        return std::unexpected(read.error());
    return bytes;
}

}
