#pragma once
#include "libs/base/child.h"
#include "libs/base/file.h"
#include "libs/base/tests/temporary_folder.h"

#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

#include <unistd.h>

namespace sorvek {

// A model hub on this machine that serves the files of a folder, with the faults that tests/with_hub names.
//
//     FakeHub const hub { folder, { "status:500", "ok" } };
//     http_text({ .url = hub.address + "/org/name/resolve/main/file", .use_proxy = false }, 100, {});
class FakeHub {
public:
    explicit FakeHub(std::filesystem::path const& folder, std::vector<std::string> const& faults = {})
    {
        std::vector<std::string> arguments;
        for (auto const& fault : faults)
            arguments.insert(arguments.end(), { "--fault", fault });
        arguments.insert(arguments.end(),
            { folder, "sh", "-c", "echo $HF_ENDPOINT $SORVEK_DOWNLOAD_URL; exec cat" }); // cat ends with our pipe.
        auto child = Child::start("tests/with_hub", std::move(arguments),
            { .input = ChildOptions::Stream::Pipe,
                .output = ChildOptions::Stream::Pipe,
                .environment = { { "HUB_LOG", m_folder / "log" } } });
        if (!child)
            throw std::runtime_error(child.error().full_text());
        m_input = child->take_input();
        auto const output = child->take_output();
        std::string line;
        for (char c = 0; read(output.get(), &c, 1) == 1 && c != '\n';)
            line += c;
        std::istringstream(line) >> address >> downloads;
        m_child = std::move(*child);
    }

    std::string address;   // of the hub
    std::string downloads; // of the direct downloads

    // One for each request so far: port, path, range, and "token" if it came with one.
    std::vector<std::string> requests() const
    {
        std::istringstream log { read_file(m_folder / "log").value_or("") };
        std::vector<std::string> lines;
        for (std::string line; std::getline(log, line);)
            lines.push_back(line);
        return lines;
    }

private:
    TemporaryFolder m_folder;
    FileDescriptor m_input;
    std::optional<Child> m_child;
};

}
