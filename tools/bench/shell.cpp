#include "tools/bench/desktop.h"

namespace sorvek {

// From the program's start, and from the document's. The first start leaves the frame that later ones show at once.
static void shell_first_paint(benchmark::State& state)
{
    // The driver would slow the start if it came earlier.
    measure(state, { "ms_aim_700", "document_ms_aim_90" }, R"sh(
        "$BUILD"/sorvek >/dev/null 2>&1 & sleep 4; kill $!; wait $!
        start=$(date +%s%3N); "$BUILD"/sorvek >/dev/null 2>&1 &
        sleep 4
        paint="performance.getEntriesByType('paint')[0].startTime"
        "$BUILD"/../tests/ui main js "performance.timeOrigin + $paint - $start"
        "$BUILD"/../tests/ui main js "$paint")sh");
}
BENCHMARK(shell_first_paint)->Iterations(1);

// How much later than the settings in English others see something. The best of four starts each, taken in turns.
static void shell_first_paint_of_others(benchmark::State& state)
{
    measure(state, { "new_user_ms_aim_100", "japanese_ms_aim_20", "arabic_ms_aim_20", "hindi_ms_aim_20" }, R"sh(
        data=$XDG_DATA_HOME/dev.sorvek.Sorvek
        paint() { # NAME [FRAME]: the first start in a language leaves the frame for the later ones
            for start in $2 paint; do
                now=$(date +%s%3N); "$BUILD"/sorvek >/dev/null 2>&1 & sleep 3
                [ $start = frame ] || "$BUILD"/../tests/ui main js \
                    "performance.timeOrigin + performance.getEntriesByType('paint')[0].startTime - $now" >>"$HOME/$1"
                kill $!; wait $!
            done
        }
        for round in 1 2 3 4; do
            mv "$data" "$HOME/kept"; paint new; rm -r "$data"; mv "$HOME/kept" "$data"
            for language in en ja ar hi; do
                jq ".settings.app_language = \"$language\"" "$data/settings_store.json" >"$HOME/settings"
                cp "$HOME/settings" "$data/settings_store.json"
                paint $language frame
            done
        done
        best() { sort -g "$HOME/$1" | head -1; }
        for name in new ja ar hi; do echo "$(best $name) - $(best en)" | bc; done)sh");
}
BENCHMARK(shell_first_paint_of_others)->Iterations(1);

// From a click in the sidebar to the picture with the page.
static void shell_section(benchmark::State& state)
{
    measure(state, { "ms_aim_100" }, R"sh("$BUILD"/sorvek >/dev/null 2>&1 &
        "$BUILD"/../tests/ui main js "document.querySelector('main section') ? 1 : 0" >/dev/null; sleep 1
        "$BUILD"/../tests/ui main js "(async () => {
            const frame = () => new Promise(requestAnimationFrame), start = performance.now();
            document.querySelector('button[title=Advanced]').click();
            while (!document.querySelector('main[aria-label=Advanced] section')) await frame();
            await frame();
            return performance.now() - start;
        })()")sh");
}
BENCHMARK(shell_section)->Iterations(1);

// From a letter in the search field to the filtered table of models, laid out. The best time of the slowest letter.
static void shell_model_search(benchmark::State& state)
{
    measure(state, { "ms_aim_16" }, R"sh("$BUILD"/sorvek >/dev/null 2>&1 &
        "$BUILD"/../tests/ui main js "document.querySelector('button[title=Models]').click() ?? 1" >/dev/null
        "$BUILD"/../tests/ui main js "document.querySelector('main [role=radio]') && 1" >/dev/null; sleep 1
        "$BUILD"/../tests/ui main js "(async () => {
            const field = document.querySelector('main input[type=search]');
            const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value');
            const times = {};
            for (const text of Array(5).fill(['w', 'wh', '', 'g', 'ge', 'ger', '']).flat()) {
                set.call(field, text);
                const start = performance.now();
                field.dispatchEvent(new Event('input', { bubbles: true }));
                document.body.offsetHeight;
                times[text] = Math.min(times[text] ?? Infinity, performance.now() - start);
                await new Promise((done) => setTimeout(done, 100));
            }
            return Math.max(...Object.values(times));
        })()")sh");
}
BENCHMARK(shell_model_search)->Iterations(1);

static void shell_commands(benchmark::State& state)
{
    measure(state, { "ratio_aim_1.5" }, R"("$BUILD"/page_probe commands 2>/dev/null)");
}
BENCHMARK(shell_commands)->Iterations(1);

static void shell_events(benchmark::State& state)
{
    measure(state, { "times_as_fast_aim_5" }, R"("$BUILD"/page_probe events 2>/dev/null)");
}
BENCHMARK(shell_events)->Iterations(1);

static void shell_card(benchmark::State& state)
{
    measure(state, { "ms_aim_60" }, R"("$BUILD"/page_probe card 2>/dev/null)");
}
BENCHMARK(shell_card)->Iterations(1);

// With both windows hidden after they were shown: percent of a core, and the memory of all their processes.
static void shell_at_rest(benchmark::State& state)
{
    measure(state, { "cpu_percent_aim_1", "mb_aim_260" }, R"sh(
        "$BUILD"/page_probe rest >/dev/null 2>&1 & program=$!
        sleep 15
        all="$program $(pgrep -P $program)"
        ticks() { for p in $all; do cut -d' ' -f14,15 /proc/$p/stat; done | awk '{ sum += $1 + $2 } END { print sum }'; }
        before=$(ticks); sleep 20; echo $(($(ticks) - before)) | awk '{ print $1 / 20 }'
        for p in $all; do grep ^Pss: /proc/$p/smaps_rollup; done | awk '{ sum += $2 } END { print sum / 1024 }')sh");
}
BENCHMARK(shell_at_rest)->Iterations(1);

}
