#pragma once
#include <span>
#include <string>
#include <string_view>

namespace sorvek {

// What a server, a program or a library of others says, as logs and error texts may hold it: the first 300 characters
// in one line. Many repeat what they were sent. `sent` names what must not come back, a dictation or a key: a text that
// shares 12 letters or digits in a row with one of them, or holds a shorter one whole, becomes "[REDACTED]".
std::string foreign_text(std::string_view text, std::span<std::string_view const> sent);

}
