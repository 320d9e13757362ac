#include "tools/bench/desktop.h"

namespace sorvek {

// From the call to the text in a window that has nothing else to do: 1,000 letters, 1,000 Chinese characters, and one
// that is pasted. The start of paste_probe is in it.
static void dictation_arrives(benchmark::State& state)
{
    measure(state, { "letters_ms_aim_500", "chinese_ms_aim_500", "pasted_ms" }, R"sh(
        file=$(mktemp)
        "$BUILD"/text_target "$file" 2>/dev/null &
        until [ "$(xdotool getwindowfocus getwindowname 2>/dev/null)" = "$file" ]; do sleep 0.1; done
        letters=$(yes 'the quick brown fox' | head -c 1000 | tr '\n' ' ')
        chinese=$(python3 -c 'print("".join(map(chr, range(0x4e00, 0x4e00 + 1000))))')
        arrive() {
            start=$(date +%s%N)
            "$BUILD"/paste_probe --set paste_delay_ms=0 --set paste_method=$2 "$1" >/dev/null &
            until [ "$(cat "$file" 2>/dev/null)" = "$1" ]; do sleep 0.005; done
            echo $((($(date +%s%N) - start) / 1000000))
            wait $!
            xdotool key ctrl+a BackSpace
            while [ -s "$file" ]; do sleep 0.1; done
        }
        arrive "$letters" direct
        arrive "$chinese" direct
        arrive x ctrl_v
        rm "$file")sh");
}
BENCHMARK(dictation_arrives)->Iterations(1);

}
