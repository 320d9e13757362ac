#include "libs/engine_binding/engine.h"

#include "libs/base/json.h"
#include "libs/base/log.h"
#include "libs/base/record.h"
#include "libs/base/text.h"

#include <limits>

namespace sorvek {

namespace {
    using Kind = OstrelError::Kind;

    constexpr std::string_view own_version = "0.6.0";

    std::string copy(char const* text) { return text ? to_valid_utf8(text) : std::string {}; }
    std::optional<std::string> copy_if_any(char const* text)
    {
        return text && *text ? std::optional { to_valid_utf8(text) } : std::nullopt;
    }

    // A record of the engine with its header and defaults.
    template<typename Record>
    Record made_by(void (*init)(Record*))
    {
        Record record {};
        init(&record);
        return record;
    }

    std::unexpected<OstrelError> refuse(Kind kind, std::string message)
    {
        return std::unexpected(OstrelError { kind, std::move(message) });
    }

    std::string status_message(ostrel_status status, std::string_view operation)
    {
        auto const text = ostrel_status_string(status);
        return fmt::format(
            "{}: {} (status {})", operation, text ? to_valid_utf8(text) : fmt::format("status {}", status), status);
    }

    OstrelError error_from_status(ostrel_status status, std::string_view operation)
    {
        auto const kind = [status] {
            switch (status) {
            case 1:
            case 9:
                return Kind::InvalidArgument;
            case 2:
                return Kind::NotImplemented;
            case 3:
                return Kind::ModelFileNotFound;
            case 4:
            case 5:
            case 6:
                return Kind::ModelLoad;
            case 7:
                return Kind::OutOfMemory;
            case 8:
                return Kind::Backend;
            case 10:
            case 11:
            case 12:
            case 15:
            case 16:
                return Kind::Unsupported;
            case 13:
                return Kind::Aborted;
            case 14:
                return Kind::BadStructSize;
            case 17:
                return Kind::InputTooLong;
            case 18:
                return Kind::OutputTruncated;
            case 19:
                return Kind::OutputRepetition;
            case 20:
                return Kind::UnsupportedRole;
            case 21:
                return Kind::InputTooShort;
            default:
                return Kind::Other;
            }
        }();
        return { kind, status_message(status, operation) };
    }

    EngineResult<> check(ostrel_status status, std::string_view operation)
    {
        if (status != OSTREL_OK)
            return std::unexpected(error_from_status(status, operation));
        return {};
    }

    EngineResult<std::int32_t> checked_count(std::size_t count)
    {
        if (count > std::numeric_limits<std::int32_t>::max())
            return refuse(Kind::InvalidArgument, fmt::format("length {} exceeds i32::MAX", count));
        return static_cast<std::int32_t>(count);
    }

    // The engine takes texts with a final NUL: one inside would cut the text off.
    EngineResult<> check_text(std::string_view text)
    {
        if (auto const position = text.find('\0'); position != text.npos)
            return refuse(Kind::Nul, fmt::format("nul byte found in provided data at position: {}", position));
        return {};
    }

    EngineResult<> check_texts(std::initializer_list<std::optional<std::string> const*> texts)
    {
        for (auto const text : texts)
            if (*text)
                if (auto const fine = check_text(**text); !fine)
                    return fine;
        return {};
    }

    char const* pointer(std::optional<std::string> const& text) { return text ? text->c_str() : nullptr; }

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

    TimestampKind timestamp_kind(std::int32_t code)
    {
        return code >= 0 && code <= 4 ? static_cast<TimestampKind>(code) : TimestampKind::None;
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

    // The engine's run record and all that it points to.
    class RunParameters {
    public:
        static EngineResult<std::unique_ptr<RunParameters>> build(RunOptions const& options)
        {
            auto const whisper = options.family ? &std::get<WhisperRunOptions>(*options.family) : nullptr;
            static std::optional<std::string> const none;
            if (auto const fine = check_texts({ &options.language, &options.target_language, &options.prompt,
                    &options.prefix, whisper ? &whisper->initial_prompt : &none });
                !fine)
                return std::unexpected(fine.error());
            for (auto const& word : options.vocabulary)
                if (auto const fine = check_text(word); !fine)
                    return std::unexpected(fine.error());
            auto const n_vocabulary = checked_count(options.vocabulary.size());
            if (!n_vocabulary)
                return std::unexpected(n_vocabulary.error());

            std::unique_ptr<RunParameters> built { new RunParameters { options } };
            built->record.n_vocabulary = *n_vocabulary;
            return built;
        }

        ostrel_run_params record = made_by(ostrel_run_params_init);

    private:
        explicit RunParameters(RunOptions const& options)
        {
            record.task = static_cast<std::int32_t>(options.task);
            record.timestamps = static_cast<std::int32_t>(options.timestamps);
            record.pnc = static_cast<std::int32_t>(options.pnc);
            record.itn = static_cast<std::int32_t>(options.itn);
            record.diarize = static_cast<std::int32_t>(options.diarize);
            record.language = pointer(options.language);
            record.target_language = pointer(options.target_language);
            record.keep_special_tags = options.keep_special_tags;
            record.spec_k_drafts = options.spec_k_drafts;
            for (auto const& word : options.vocabulary)
                m_vocabulary.push_back(word.c_str());
            record.vocabulary = m_vocabulary.empty() ? nullptr : m_vocabulary.data();
            record.prompt = pointer(options.prompt);
            record.prefix = pointer(options.prefix);
            record.transcript_style = static_cast<std::int32_t>(options.transcript_style);
            if (!options.family)
                return;
            auto const& whisper = std::get<WhisperRunOptions>(*options.family);
            auto const set = [](auto& field, auto const& option) {
                if (option)
                    field = *option;
            };
            if (whisper.initial_prompt)
                m_whisper.initial_prompt = whisper.initial_prompt->c_str();
            set(m_whisper.condition_on_prev_tokens, whisper.condition_on_prev_tokens);
            set(m_whisper.max_prev_context_tokens, whisper.max_prev_context_tokens);
            set(m_whisper.temperature, whisper.temperature);
            set(m_whisper.temperature_inc, whisper.temperature_inc);
            set(m_whisper.compression_ratio_thold, whisper.compression_ratio_thold);
            set(m_whisper.logprob_thold, whisper.logprob_thold);
            set(m_whisper.no_speech_thold, whisper.no_speech_thold);
            set(m_whisper.seed, whisper.seed);
            set(m_whisper.max_initial_timestamp, whisper.max_initial_timestamp);
            record.family = &m_whisper;
        }

        std::vector<char const*> m_vocabulary;
        ostrel_whisper_run_ext m_whisper = made_by(ostrel_whisper_run_ext_init);
    };

    Transcript read_run_result(ostrel_session const* session)
    {
        Transcript result;
        result.text = copy(ostrel_full_text(session));
        result.raw_text = copy(ostrel_raw_text(session));
        result.language = copy_if_any(ostrel_detected_language(session));
        result.timestamp_kind = timestamp_kind(ostrel_returned_timestamp_kind(session));

        // Fills `list` with `count` records of the engine, each through `get`.
        auto const read = [session](auto& list, std::int32_t count, auto init, auto get, auto convert) {
            list.reserve(static_cast<std::size_t>(std::max(count, 0)));
            for (std::int32_t i = 0; i < count; ++i) {
                auto record = made_by(init);
                get(session, i, &record);
                list.push_back(convert(record));
            }
        };
        read(result.segments, ostrel_n_segments(session), ostrel_segment_init, ostrel_get_segment,
            [](ostrel_segment const& s) {
                return Segment { s.t0_ms, s.t1_ms, s.first_word, s.n_words, s.first_token, s.n_tokens, copy(s.text),
                    s.speaker_id };
            });
        read(result.speaker_segments, ostrel_n_speaker_segments(session), ostrel_speaker_segment_init,
            ostrel_get_speaker_segment, [](ostrel_speaker_segment const& s) {
                return SpeakerSegment { s.t0_ms, s.t1_ms, s.speaker_id, s.p };
            });
        read(result.words, ostrel_n_words(session), ostrel_word_init, ostrel_get_word, [](ostrel_word const& w) {
            return Word { w.t0_ms, w.t1_ms, w.seg_index, w.first_token, w.n_tokens, copy(w.text) };
        });
        read(result.tokens, ostrel_n_tokens(session), ostrel_token_init, ostrel_get_token, [](ostrel_token const& t) {
            return Token { t.id, t.p, t.t0_ms, t.t1_ms, t.seg_index, t.word_index, copy(t.text) };
        });
        auto timings = made_by(ostrel_timings_init);
        ostrel_get_timings(session, &timings);
        result.timings = { timings.load_ms, timings.mel_ms, timings.encode_ms, timings.decode_ms };
        return result;
    }

    StreamUpdate converted(ostrel_stream_update const& update)
    {
        return {
            .result_changed = update.result_changed != 0,
            .is_final = update.is_final != 0,
            .revision = update.revision,
            .input_received_ms = update.input_received_ms,
            .audio_committed_ms = update.audio_committed_ms,
            .buffered_ms = update.buffered_ms,
            .committed_changed = update.committed_changed != 0,
            .tentative_changed = update.tentative_changed != 0,
        };
    }

    // One extension record for each family; the engine copies what it is given.
    struct StreamExtension {
        ostrel_parakeet_stream_ext parakeet = made_by(ostrel_parakeet_stream_ext_init);
        ostrel_parakeet_buffered_stream_ext buffered = made_by(ostrel_parakeet_buffered_stream_ext_init);
        ostrel_moonshine_streaming_stream_ext moonshine = made_by(ostrel_moonshine_streaming_stream_ext_init);
        ostrel_voxtral_realtime_stream_ext voxtral = made_by(ostrel_voxtral_realtime_stream_ext_init);

        void const* operator()(ParakeetStreamOptions const& options)
        {
            parakeet.att_context_right = options.att_context_right.value_or(parakeet.att_context_right);
            return &parakeet;
        }
        void const* operator()(ParakeetBufferedStreamOptions const& options)
        {
            buffered.left_ms = options.left_ms.value_or(buffered.left_ms);
            buffered.chunk_ms = options.chunk_ms.value_or(buffered.chunk_ms);
            buffered.right_ms = options.right_ms.value_or(buffered.right_ms);
            return &buffered;
        }
        void const* operator()(MoonshineStreamingOptions const& options)
        {
            moonshine.min_decode_interval_ms
                = options.min_decode_interval_ms.value_or(moonshine.min_decode_interval_ms);
            return &moonshine;
        }
        void const* operator()(VoxtralRealtimeStreamOptions const& options)
        {
            voxtral.num_delay_tokens = options.num_delay_tokens.value_or(voxtral.num_delay_tokens);
            voxtral.min_decode_interval_ms = options.min_decode_interval_ms.value_or(voxtral.min_decode_interval_ms);
            return &voxtral;
        }
    };
}

std::string OstrelError::display_text() const
{
    auto const prefix = [this]() -> std::string_view {
        switch (kind) {
        case Kind::InvalidArgument:
            return "invalid argument: ";
        case Kind::NotImplemented:
            return "not implemented by this model: ";
        case Kind::ModelFileNotFound:
            return "model file not found: ";
        case Kind::ModelLoad:
            return "model load failed: ";
        case Kind::OutOfMemory:
            return "out of memory: ";
        case Kind::Backend:
            return "backend error: ";
        case Kind::Unsupported:
            return "unsupported request: ";
        case Kind::BadStructSize:
            return "ABI struct-size mismatch: ";
        case Kind::InputTooLong:
            return "input too long: ";
        case Kind::Aborted:
            return "operation aborted: ";
        case Kind::OutputTruncated:
            return "output truncated before end-of-stream: ";
        case Kind::OutputRepetition:
            return "output began repeating before end-of-stream: ";
        case Kind::UnsupportedRole:
            return "unsupported role: ";
        case Kind::InputTooShort:
            return "input too short: ";
        case Kind::VersionMismatch:
            return "native library version mismatch: ";
        case Kind::Nul:
            return "string contains an interior NUL byte: ";
        case Kind::Busy:
            return "model busy: ";
        case Kind::Other:
            return "";
        }
        return "";
    }();
    return fmt::format("{}{}", prefix, message);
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

EngineResult<OstrelSession> open_session(std::shared_ptr<OstrelModel> model)
{
    auto const params = made_by(ostrel_session_params_init);
    ostrel_session* handle = nullptr;
    if (auto const opened = check(ostrel_session_init(model->handle(), &params, &handle), "session init"); !opened)
        return std::unexpected(opened.error());
    return OstrelSession { std::move(model), handle };
}

// ---- Runs and streams ----

EngineResult<Transcript> OstrelSession::run(std::span<float const> samples, RunOptions const& options)
{
    auto const parameters = RunParameters::build(options);
    if (!parameters)
        return std::unexpected(parameters.error());
    auto const count = checked_count(samples.size());
    if (!count)
        return std::unexpected(count.error());

    std::lock_guard const lock { m_model->m_mutex };
    if (m_model->m_stream_is_active)
        return refuse(Kind::Busy, "a stream is active on this model; finish or drop it before run()");
    auto const status = ostrel_run(m_handle.get(), samples.data(), *count, &(*parameters)->record);
    if (status == OSTREL_OK)
        return read_run_result(m_handle.get());
    auto error = error_from_status(status, "run");
    if (status == OSTREL_ABORTED || status == OSTREL_OUTPUT_TRUNCATED || status == OSTREL_OUTPUT_REPEATS)
        error.partial = read_run_result(m_handle.get());
    return std::unexpected(std::move(error));
}

EngineResult<OstrelStreamGuard> OstrelSession::begin_stream(RunOptions const& run, StreamOptions const& stream)
{
    auto const parameters = RunParameters::build(run);
    if (!parameters)
        return std::unexpected(parameters.error());
    StreamExtension extension;
    auto record = made_by(ostrel_stream_params_init);
    record.commit_policy = static_cast<std::int32_t>(stream.commit_policy);
    record.stable_prefix_agreement_n = static_cast<std::int32_t>(stream.stable_prefix_agreement_n);
    record.family = stream.family ? std::visit(extension, *stream.family) : nullptr;

    std::lock_guard const lock { m_model->m_mutex };
    if (m_model->m_stream_is_active)
        return refuse(Kind::Busy, "a stream is already active on this model");
    if (auto const begun = check(ostrel_stream_begin(m_handle.get(), &(*parameters)->record, &record), "stream begin");
        !begun)
        return std::unexpected(begun.error());
    m_model->m_stream_is_active = true;
    return OstrelStreamGuard { m_model, m_handle.get() };
}

OstrelStreamGuard::OstrelStreamGuard(std::shared_ptr<OstrelModel> model, ostrel_session* session)
    : m_model(std::move(model))
    , m_session(session)
{
}

OstrelStreamGuard::~OstrelStreamGuard()
{
    if (m_model)
        reset();
}

void OstrelStreamGuard::release()
{
    if (std::exchange(m_holds_model, false))
        m_model->m_stream_is_active = false;
}

EngineResult<StreamUpdate> OstrelStreamGuard::feed(std::span<float const> samples)
{
    auto const count = checked_count(samples.size());
    if (!count)
        return std::unexpected(count.error());
    auto update = made_by(ostrel_stream_update_init);
    std::lock_guard const lock { m_model->m_mutex };
    auto const status = ostrel_stream_feed(m_session, samples.data(), *count, &update);
    if (ostrel_stream_get_state(m_session) == OSTREL_STREAM_ENDED)
        release();
    if (status != OSTREL_OK)
        return std::unexpected(error_from_status(status, "stream feed"));
    return converted(update);
}

EngineResult<StreamUpdate> OstrelStreamGuard::finalize()
{
    auto update = made_by(ostrel_stream_update_init);
    std::lock_guard const lock { m_model->m_mutex };
    auto const status = ostrel_stream_finalize(m_session, &update);
    release();
    if (status != OSTREL_OK)
        return std::unexpected(error_from_status(status, "stream finalize"));
    return converted(update);
}

void OstrelStreamGuard::reset()
{
    std::lock_guard const lock { m_model->m_mutex };
    ostrel_stream_reset(m_session);
    release();
}

StreamText OstrelStreamGuard::text() const
{
    auto text = made_by(ostrel_stream_text_init);
    ostrel_stream_get_text(m_session, &text);
    return { copy(text.full), copy(text.committed), copy(text.tentative) };
}

std::optional<std::string> OstrelStreamGuard::detected_language() const
{
    return copy_if_any(ostrel_detected_language(m_session));
}

// ---- Voice activity ----

EngineResult<OstrelVadSession> open_vad_session(std::shared_ptr<OstrelModel> model)
{
    auto info = made_by(ostrel_vad_info_init);
    if (auto const read = check(ostrel_vad_get_info(model->handle(), &info), "vad info"); !read)
        return std::unexpected(read.error());
    if (info.sample_rate != 16'000 || info.frame_length < 1)
        return refuse(Kind::Unsupported,
            fmt::format("unsupported VAD model: {} Hz, {} samples per frame", info.sample_rate, info.frame_length));
    auto const params = made_by(ostrel_vad_session_params_init);
    ostrel_vad_session* handle = nullptr;
    if (auto const opened = check(ostrel_vad_session_init(model->handle(), &params, &handle), "vad session init");
        !opened)
        return std::unexpected(opened.error());
    return OstrelVadSession { std::move(model), handle, static_cast<std::size_t>(info.frame_length) };
}

EngineResult<std::span<float const>> OstrelVadSession::feed(std::span<float const> samples)
{
    auto const count = checked_count(samples.size());
    if (!count)
        return std::unexpected(count.error());
    std::lock_guard const lock { m_model->m_mutex };
    if (auto const fed = check(ostrel_vad_stream_feed(m_handle.get(), samples.data(), *count), "vad feed"); !fed)
        return std::unexpected(fed.error());
    auto result = made_by(ostrel_vad_result_init);
    if (auto const read = check(ostrel_vad_get_result(m_handle.get(), &result), "vad result"); !read)
        return std::unexpected(read.error());
    return std::span { ostrel_vad_probs(m_handle.get()), static_cast<std::size_t>(std::max(result.n_probs, 0)) };
}

EngineResult<> OstrelVadSession::reset()
{
    std::lock_guard const lock { m_model->m_mutex };
    return check(ostrel_vad_stream_reset(m_handle.get()), "vad reset");
}

// ---- Spoken language ----

EngineResult<OstrelLangidSession> open_langid_session(std::shared_ptr<OstrelModel> model)
{
    auto const params = made_by(ostrel_langid_session_params_init);
    ostrel_langid_session* handle = nullptr;
    if (auto const opened = check(ostrel_langid_session_init(model->handle(), &params, &handle), "langid session init");
        !opened)
        return std::unexpected(opened.error());
    return OstrelLangidSession { std::move(model), handle };
}

EngineResult<LangidResult> OstrelLangidSession::run(
    std::span<float const> samples, std::optional<std::vector<std::string>> const& allowed)
{
    auto params = made_by(ostrel_langid_params_init);
    std::vector<char const*> labels;
    if (allowed) {
        if (allowed->empty())
            return refuse(Kind::InvalidArgument, "allowed is empty; pass None for every label");
        if (allowed->size() > std::numeric_limits<std::int32_t>::max())
            return refuse(Kind::InvalidArgument, "allowed list too long");
        for (auto const& label : *allowed) {
            if (auto const fine = check_text(label); !fine)
                return std::unexpected(fine.error());
            labels.push_back(label.c_str());
        }
        params.allowed = labels.data();
        params.n_allowed = static_cast<std::int32_t>(labels.size());
    }
    auto const count = checked_count(samples.size());
    if (!count)
        return std::unexpected(count.error());

    std::lock_guard const lock { m_model->m_mutex };
    if (m_model->m_stream_is_active)
        return refuse(Kind::Busy, "a stream is active on this model; finish or drop it before langid run()");
    if (auto const ran = check(ostrel_langid_run(m_handle.get(), samples.data(), *count, &params), "langid run"); !ran)
        return std::unexpected(ran.error());
    auto record = made_by(ostrel_langid_result_init);
    if (auto const read = check(ostrel_langid_get_result(m_handle.get(), &record), "langid result"); !read)
        return std::unexpected(read.error());
    LangidResult result { .candidates = {}, .allowed_mass = record.allowed_mass };
    for (std::int32_t i = 0; i < record.n_candidates; ++i) {
        auto candidate = made_by(ostrel_langid_candidate_init);
        ostrel_langid_get_candidate(m_handle.get(), i, &candidate);
        result.candidates.push_back({ copy(candidate.label), copy(candidate.name), candidate.p, candidate.id });
    }
    return result;
}

}
