#pragma once
#include "libs/shell/playable_files.h"

#include <memory>
#include <mutex>

namespace sorvek {

// Serves the files of one folder to this machine alone, by HTTP: then an hour of sound plays at once, from any place in
// it. A page that fetches it whole has it after ten seconds. A quiet voice comes louder than the file has it. Other
// users reach the port, too, so that each address holds a secret.
class RecordingServer : public PlayableFiles {
public:
    explicit RecordingServer(std::filesystem::path folder);
    ~RecordingServer() override;
    // The first call opens the port.
    Result<std::string> address(std::filesystem::path const&) override;

private:
    struct Server;
    std::filesystem::path const m_folder;
    std::mutex m_mutex;
    std::unique_ptr<Server> m_server;
};

}
