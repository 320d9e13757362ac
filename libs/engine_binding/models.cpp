#include "libs/engine_binding/errors.h"

#include "libs/base/json.h"
#include "libs/base/log.h"
#include "libs/base/record.h"

namespace sorvek {

using Kind = OstrelError::Kind;

namespace {
    constexpr std::string_view own_version = "0.6.0";

    // The base of "0.6.0-rc1" is "0.6.0".
    std::string_view version_base(std::string_view version)
    {
        auto const base = version.substr(0, version.find_first_not_of("0123456789."));
        return base.substr(0, base.find_last_not_of('.') + 1);
    }

    EngineResult<> check_library_version()
    {
        static auto const outcome = []() -> EngineResult<> {
            auto const loaded = copy(ostrel_version());
            if (version_base(loaded) != version_base(own_version))
                return refuse(Kind::VersionMismatch,
                    fmt::format("the loaded ostrel library is version {}, this program needs {}", loaded,
                        version_base(own_version)));
            return {};
        }();
        return outcome;
    }

    std::uint32_t engine_code(EngineBackend backend)
    {
        switch (backend) {
        case EngineBackend::Auto:
            return OSTREL_BACKEND_AUTO;
        case EngineBackend::Cpu:
            return OSTREL_BACKEND_CPU;
        case EngineBackend::CpuAccel:
            return OSTREL_BACKEND_CPU_ACCEL;
        case EngineBackend::Metal:
            return OSTREL_BACKEND_METAL;
        case EngineBackend::Vulkan:
            return OSTREL_BACKEND_VULKAN;
        case EngineBackend::Cuda:
            return OSTREL_BACKEND_CUDA;
        case EngineBackend::Rocm:
            return OSTREL_BACKEND_ROCM;
        }
        return OSTREL_BACKEND_AUTO;
    }

    std::optional<DeviceInfo> read_device_info(ostrel_device const* device)
    {
        auto info = made_by(ostrel_device_info_init);
        if (!device || ostrel_device_get_info(device, &info) != OSTREL_OK)
            return {};
        return encode_device_identity({
            .name = copy(info.name),
            .description = copy(info.description),
            .kind = copy(info.backend),
            .device_type = info.type >= 0 && info.type <= 3 ? static_cast<DeviceType>(info.type) : DeviceType::Unknown,
            .device_id = copy_if_any(info.device_id),
            .device_uuid = copy_if_any(info.device_uuid),
            .memory_total = info.memory_total,
            .index = {},
            .key = {},
        });
    }
}

// ---- Set-up ----

EngineResult<> init_backends_default() { return check(ostrel_init_backends_default(), "init_backends_default"); }

EngineResult<> init_backends_with(ostrel_backend_init_params const& params)
{
    return check(ostrel_init_backends_ex(&params), "init_backends_with");
}

EngineResult<> init_cpu_backends()
{
    auto params = made_by(ostrel_backend_init_params_init);
    params.selection = OSTREL_SELECT_CPU_ONLY;
    return init_backends_with(params);
}

std::expected<void, std::string> ensure_cpu_backends()
{
    static auto const outcome = []() -> std::expected<void, std::string> {
        ostrel_log_set(engine_log_callback, nullptr);
        if (auto const started = init_cpu_backends(); !started)
            return std::unexpected(started.error().display_text());
        return {};
    }();
    return outcome;
}

void engine_log_callback(std::int32_t level, char const* text, void*)
{
    if (!text)
        return;
    auto const log_level = [level]() -> std::optional<LogLevel> {
        switch (level) {
        case OSTREL_LOG_INFO:
        case OSTREL_LOG_CONTINUED:
            return LogLevel::Info;
        case OSTREL_LOG_WARN:
            return LogLevel::Warn;
        case OSTREL_LOG_ERROR:
            return LogLevel::Error;
        case OSTREL_LOG_DEBUG:
            return LogLevel::Debug;
        default:
            return {};
        }
    }();
    if (!log_level)
        return;
    try { // Nothing may unwind into the engine.
        std::string_view message { text };
        message = message.substr(0, message.find_last_not_of('\n') + 1);
        log(*log_level, "ostrel", "{}", to_valid_utf8(message));
    } catch (...) {
    }
}

DeviceInfo encode_device_identity(DeviceInfo device)
{
    // Stored in people's settings: never change a byte of it.
    device.key = device.device_id ? json_text(std::vector<std::string> { device.kind, "id", *device.device_id })
                                  : json_text(std::vector<std::string> { device.kind, "name", device.name });
    return device;
}

std::vector<EngineDevice> list_engine_devices()
{
    std::vector<EngineDevice> devices;
    for (std::int32_t i = 0; i < ostrel_device_count(); ++i) {
        auto const handle = ostrel_device_get(i);
        if (auto info = read_device_info(handle)) {
            info->index = static_cast<std::uint64_t>(i);
            devices.push_back({ std::move(*info), handle });
        }
    }
    return devices;
}

// ---- Models ----

OstrelModel::~OstrelModel() { ostrel_model_free(m_handle); }

EngineResult<std::shared_ptr<OstrelModel>> load_engine_model(
    std::filesystem::path const& path, EngineBackend backend, ostrel_device const* device)
{
    if (auto const fine = check_library_version(); !fine)
        return std::unexpected(fine.error());
    if (!is_valid_utf8(path.native()))
        return refuse(Kind::InvalidArgument, fmt::format("non-UTF-8 path: {}", to_valid_utf8(path.native())));
    if (auto const fine = check_text(path.native()); !fine)
        return std::unexpected(fine.error());

    auto params = made_by(ostrel_model_load_params_init);
    params.backend = engine_code(backend);
    params.device = device;
    ostrel_model* handle = nullptr;
    auto const status = ostrel_model_load_file(path.c_str(), &params, &handle);
    if (status == OSTREL_OK)
        return std::make_shared<OstrelModel>(handle);
    auto const operation = fmt::format("load {}", path.native());
    if (status == OSTREL_BACKEND_ERROR && ostrel_device_count() <= 0)
        return refuse(Kind::Backend,
            status_message(status, operation)
                + "; no compute backend is loaded, the backends must be initialised before a model is loaded");
    return std::unexpected(error_from_status(status, operation));
}

EngineResult<Capabilities> OstrelModel::capabilities() const
{
    auto record = made_by(ostrel_capabilities_init);
    if (auto const read = check(ostrel_model_get_capabilities(m_handle, &record), "capabilities"); !read)
        return std::unexpected(read.error());
    auto const copy_list = [](char const* const* texts, std::int32_t count) {
        std::vector<std::string> list;
        for (std::int32_t i = 0; i < count; ++i)
            list.push_back(copy(texts[i]));
        return list;
    };
    return Capabilities {
        .native_sample_rate = record.native_sample_rate,
        .languages = copy_list(record.languages, record.n_languages),
        .translate_target_languages = copy_list(record.translate_target_languages, record.n_translate_target_languages),
        .max_timestamp_kind = timestamp_kind(record.max_timestamp_kind),
        .supports_language_detect = record.supports_language_detect != 0,
        .supports_translate = record.supports_translate != 0,
        .supports_streaming = record.supports_streaming != 0,
        .supports_spec_decode = record.supports_spec_decode != 0,
        .max_audio_ms = record.max_audio_ms,
    };
}

EngineResult<LoadedInfo> OstrelModel::loaded_info() const
{
    auto capabilities = this->capabilities();
    if (!capabilities)
        return std::unexpected(std::move(capabilities.error()));
    auto const supports = [this](std::int32_t feature) { return ostrel_model_supports(m_handle, feature) != 0; };
    LoadedInfo info {
        .arch = copy(ostrel_model_arch_string(m_handle)),
        .variant = copy(ostrel_model_variant_string(m_handle)),
        .backend = copy(ostrel_model_backend(m_handle)),
        .device = "unknown",
        .device_uuid = {},
        .on_gpu = false,
        .capabilities = std::move(*capabilities),
        .supports_initial_prompt = supports(OSTREL_FEATURE_INITIAL_PROMPT),
        .supports_long_form = supports(OSTREL_FEATURE_LONG_FORM),
        .supports_vocabulary = supports(OSTREL_FEATURE_VOCABULARY),
    };
    if (auto const device = read_device_info(ostrel_model_device(m_handle))) {
        info.device = device->description.empty() ? device->name : device->description;
        info.device_uuid = device->device_uuid;
        info.on_gpu = device->is_gpu();
    } else {
        info.on_gpu = !info.backend.empty() && !equals_ignoring_ascii_case(info.backend, "cpu");
    }
    return info;
}

}
