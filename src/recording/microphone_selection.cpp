#include "src/recording/microphone_selection.h"

#include "libs/base/clock.h"
#include "libs/base/text.h"
#include "libs/recorder/error.h"
#include "src/settings/settings.h"

#include <algorithm>

namespace sorvek {

static constexpr auto log_target = "tarvo_app_lib::managers::audio";

ResolvedDevice resolve_input_device(
    DeviceCache& cache, AppSettings const& settings, recorder::CaptureBackend& microphones)
{
    // No desktop tells whether the lid is closed, so clamshell_microphone is never the one.
    auto const& name = settings.selected_microphone;
    if (!name) {
        log_debug(log_target, "device resolve: no mic configured -> system default");
        return {};
    }
    if (cache.entry && cache.entry->configured_name == *name) {
        log_debug(log_target, "device resolve: cache hit for '{}'", *name);
        return { .device_id = cache.entry->device_id, .from_cache = true };
    }
    auto const start = Clock::now();
    auto const devices = microphones.list_input_devices();
    if (!devices) {
        log_debug(log_target, "Failed to list devices, using default: {}",
            recorder_error_message(recorder::recorder_error_from_backend(devices.error(), std::nullopt)));
        return {};
    }
    auto const device = std::ranges::find(*devices, *name, &recorder::InputDevice::name);
    auto const found = device != devices->end();
    log_debug(log_target, "device resolve: enumerate={} (found={})", duration_text(Clock::now() - start), found);
    if (!found)
        return {};
    cache.entry = { *name, device->id };
    return { .device_id = device->id };
}

}
