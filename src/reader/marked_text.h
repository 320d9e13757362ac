#pragma once

namespace sorvek {

class Shell;

// Has the text read aloud that the user has marked in the focused application, or pauses and continues it. Returns at
// once. Clipboard and marked text stay as they are.
void read_marked_text_aloud(Shell&);

}
