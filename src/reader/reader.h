#pragma once
#include "libs/base/error.h"
#include "src/reader/reader_records.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>

// Reads a text aloud, sentence by sentence, while the next ones are being made. Any thread may call these; none of them
// waits but the last two. Problems reach the user as notices.
namespace sorvek {

class ShortcutKeeper;

// Starts the reader. Once; before that the others do nothing.
Result<> start_reader(Shell&, std::shared_ptr<ShortcutKeeper>);

void read_text_aloud(Shell&, std::string text);
// What the shortcut does with the text that the user has marked: reads it, or pauses and continues if it is being read.
// Empty: nothing was marked.
void read_selection_aloud(Shell&, std::optional<std::string> text);
void control_reader(Shell&, ReaderAction);
ReaderStatus get_reader_status(Shell&);
// False for any shortcut that isn't one of the reader's own: they work while something is read.
bool handle_reader_shortcut(Shell&, std::string_view binding_id, bool is_pressed);
// The voice or its speed has changed in the settings. It holds from the next sentence on.
void invalidate_reader(Shell&);

// Call it before the microphone opens: it would hear the voice. Returns at once when nothing is read, else once it is
// silent, after 400 ms at most.
void pause_reader_for_dictation(Shell&);
// Returns once nothing is read any more.
void stop_reader(Shell&);

}
