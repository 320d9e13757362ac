#pragma once
#include "src/language_detection/transcript_language.h"
#include "src/languages/language_codes.h"

namespace sorvek {

enum class ChineseText { NotChinese, Mandarin, Cantonese };

// Japanese and Korean texts are not Chinese, whatever characters they use.
ChineseText classify_chinese_text(std::string_view text, LanguageEvidence const&);

// Writes a Chinese text in the script that the user reads. The first call for a script takes 40 ms. Where it can't be
// done, the text stays as it is. Any thread.
std::string convert_chinese_script(std::string text, ChineseText, ChineseScript);

}
