#pragma once
#include "libs/base/error.h"
#include "src/models/gguf.h"
#include "src/models/model_info.h"

#include <atomic>
#include <filesystem>
#include <memory>
#include <mutex>

namespace sorvek {

class Shell;

// Where a model manager looks. The defaults are the program's own folders.
struct ModelFolders {
    std::filesystem::path models_dir;
    std::filesystem::path shipped;                // the models that came with the program
    std::vector<std::filesystem::path> hub_roots; // caches of the model hub

    // Fails when the user has no data folder.
    static Result<ModelFolders> of_program();
};

// Knows every speech model that the user can choose: what each can do, and whether its file is on this disk.
//
//     auto const models = shell.find<ModelManager>();
//     if (auto const path = models->get_model_path(models->selected_model())) …
//
// Any thread may call any member. Those that look at the disk say so: the main thread leaves them alone.
class ModelManager {
public:
    // Whose choice of a model this process changes when the chosen one is gone, or none is chosen.
    enum class Selection {
        Stored,  // the user's, in the settings
        Private, // its own: a headless run may see other folders than the desktop program beside it.
    };

    // Looks at the disk. Fails when the folder for models can't be made.
    static Result<std::shared_ptr<ModelManager>> create(
        Shell&, Selection, Result<ModelFolders> = ModelFolders::of_program());

    // Copies of all records, in the order in which users see them: those put forward first, then the more accurate.
    std::vector<ModelInfo> get_available_models() const;
    std::optional<ModelInfo> get_model_info(std::string_view id) const;
    // The id of the chosen model. Empty when none is on the disk.
    std::string selected_model() const;

    // The model's file, checked on the disk. The error's text is for the user. A model whose file has gone meanwhile is
    // taken back in the table.
    Result<std::filesystem::path> get_model_path(std::string_view id);
    // The model that detects spoken languages, if it is on the disk. Looks there.
    std::optional<std::filesystem::path> language_detector_path() const;

    // What the engine says of a model that it has loaded counts more than what its file or the catalog says. Without
    // languages the known ones stay.
    void update_capabilities(std::string_view id, GgufMetadata const& loaded);

    // Adds the models that came to the disk since the start, and drops those that have gone. Takes as long as the disk
    // does. While one runs, another does nothing.
    void rescan();

private:
    ModelManager(Shell&, Selection, ModelFolders);
    void discover(ModelTable&, char const* warning) const;
    void refresh_download_state();
    void auto_select_model();
    void handle_vanished_model(std::string_view id);

    Shell& m_shell;
    ModelFolders const m_folders;
    Selection const m_selection;
    std::atomic<bool> m_rescan_in_progress = false;

    mutable std::mutex m_mutex; // Held for a look or a change, never while the disk is read or an event sent.
    ModelTable m_available_models;
    std::string m_private_selection;
};

}
