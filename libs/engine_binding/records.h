#pragma once
#include "libs/base/record.h"

#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <variant>
#include <vector>

// What the speech engine is asked and what it answers. The same records travel between the application and its worker
// process, so an absent member of a message keeps the first value that stands here.
namespace sorvek {

// ---- Where a model runs ----

enum class EngineBackend : std::uint8_t { Auto, Cpu, CpuAccel, Metal, Vulkan, Cuda, Rocm };

// Which compute device hosts a model.
struct AutoDevice { // The engine chooses.
    bool operator==(AutoDevice const&) const = default;
};
struct DeviceKey { // DeviceInfo::key: the same device after a restart.
    std::string key;
    bool operator==(DeviceKey const&) const = default;
};
struct DeviceIndex { // DeviceInfo::index: a device that the user insists on.
    std::uint64_t index = 0;
    bool operator==(DeviceIndex const&) const = default;
};
using DeviceSelector = std::variant<AutoDevice, DeviceKey, DeviceIndex>;

enum class DeviceType : std::uint8_t { Cpu, Gpu, Igpu, Accel, Unknown };

struct DeviceInfo {
    std::string name;
    std::string description;
    std::string kind;
    DeviceType device_type = DeviceType::Unknown;
    std::optional<std::string> device_id;
    std::optional<std::string> device_uuid;
    std::uint64_t memory_total = 0;     // bytes
    std::optional<std::uint64_t> index; // in the engine's device list
    std::string key;                    // Stored in the settings, compared byte for byte.
    bool is_gpu() const { return device_type == DeviceType::Gpu || device_type == DeviceType::Igpu; }
    bool operator==(DeviceInfo const&) const = default;
};

// ---- One run ----

enum class RunTask : std::uint8_t { Transcribe, Translate, Instruct };
enum class TimestampKind : std::uint8_t { None, Auto, Segment, Word, Token };
enum class OnOff : std::uint8_t { Default, Off, On };
enum class DiarizeMode : std::uint8_t { Default, Off, On };
enum class TranscriptStyle : std::uint8_t { Default, Verbatim, Clean };

struct WhisperRunOptions { // What isn't set keeps the engine's own value.
    std::optional<std::string> initial_prompt;
    std::optional<bool> condition_on_prev_tokens;
    std::optional<float> temperature;
    std::optional<float> temperature_inc;
    std::optional<float> compression_ratio_thold;
    std::optional<float> logprob_thold;
    std::optional<float> no_speech_thold;
    std::optional<std::int32_t> max_prev_context_tokens;
    std::optional<std::uint32_t> seed;
    std::optional<float> max_initial_timestamp;
    bool operator==(WhisperRunOptions const&) const = default;
};
using RunFamilyOptions = std::variant<WhisperRunOptions>;

struct RunOptions {
    RunTask task = RunTask::Transcribe;
    TimestampKind timestamps = TimestampKind::Auto;
    OnOff pnc = OnOff::Default; // punctuation and capitals
    OnOff itn = OnOff::Default; // spoken numbers and dates as figures
    DiarizeMode diarize = DiarizeMode::Default;
    TranscriptStyle transcript_style = TranscriptStyle::Default;
    std::optional<std::string> language;
    std::optional<std::string> target_language;
    bool keep_special_tags = false;
    std::int32_t spec_k_drafts = -1;
    std::optional<RunFamilyOptions> family;
    std::vector<std::string> vocabulary;
    std::optional<std::string> prompt;
    std::optional<std::string> prefix;
    std::vector<std::string> languages;         // To expect where none is given: another one must be far likelier.
    std::optional<std::string> language_before; // that was spoken shortly before: likely again, expected or not
    bool only_these_languages = false;          // no other than the expected ones
    bool operator==(RunOptions const&) const = default;
};

// ---- A live stream ----

enum class CommitPolicy : std::uint8_t { Auto, OnFinalize, StablePrefix };

struct ParakeetStreamOptions {
    std::optional<std::int32_t> att_context_right;
    bool operator==(ParakeetStreamOptions const&) const = default;
};
struct ParakeetBufferedStreamOptions {
    std::optional<std::int32_t> left_ms, chunk_ms, right_ms;
    bool operator==(ParakeetBufferedStreamOptions const&) const = default;
};
struct MoonshineStreamingOptions {
    std::optional<std::int32_t> min_decode_interval_ms;
    bool operator==(MoonshineStreamingOptions const&) const = default;
};
struct VoxtralRealtimeStreamOptions {
    std::optional<std::int32_t> num_delay_tokens, min_decode_interval_ms;
    bool operator==(VoxtralRealtimeStreamOptions const&) const = default;
};
using StreamFamilyOptions = std::variant<ParakeetStreamOptions, ParakeetBufferedStreamOptions,
    MoonshineStreamingOptions, VoxtralRealtimeStreamOptions>;

struct StreamOptions {
    CommitPolicy commit_policy = CommitPolicy::Auto;
    std::uint32_t stable_prefix_agreement_n = 0;
    std::optional<StreamFamilyOptions> family;
    bool operator==(StreamOptions const&) const = default;
};

struct StreamUpdate {
    bool result_changed = false;
    bool is_final = false;
    std::int32_t revision = 0;
    std::int64_t input_received_ms = 0;
    std::int64_t audio_committed_ms = 0;
    std::int64_t buffered_ms = 0;
    bool committed_changed = false;
    bool tentative_changed = false;
    bool operator==(StreamUpdate const&) const = default;
};

struct StreamText {
    std::string full;
    std::string committed; // only grows
    std::string tentative; // may still change
    bool operator==(StreamText const&) const = default;
};

// ---- A transcript ----

struct Segment {
    std::int64_t t0_ms = 0;
    std::int64_t t1_ms = 0;
    std::int32_t first_word = 0; // Positions are the engine's: check them before use.
    std::int32_t n_words = 0;
    std::int32_t first_token = 0;
    std::int32_t n_tokens = 0;
    std::string text;
    std::int32_t speaker_id = 0;
};
struct Word {
    std::int64_t t0_ms = 0;
    std::int64_t t1_ms = 0;
    std::int32_t seg_index = 0;
    std::int32_t first_token = 0;
    std::int32_t n_tokens = 0;
    std::string text;
};
struct Token {
    std::int32_t id = 0;
    float p = std::numeric_limits<float>::quiet_NaN();
    std::int64_t t0_ms = 0;
    std::int64_t t1_ms = 0;
    std::int32_t seg_index = 0;
    std::int32_t word_index = 0;
    std::string text;
};
struct SpeakerSegment {
    std::int64_t t0_ms = 0;
    std::int64_t t1_ms = 0;
    std::int32_t speaker_id = 0;
    float p = std::numeric_limits<float>::quiet_NaN();
};
struct Timings { // milliseconds
    float load_ms = 0;
    float mel_ms = 0;
    float encode_ms = 0;
    float decode_ms = 0;
};
struct Transcript {
    std::string text;
    std::string raw_text;
    std::optional<std::string> language; // as the engine heard it
    TimestampKind timestamp_kind = TimestampKind::Auto;
    std::vector<Segment> segments;
    std::vector<SpeakerSegment> speaker_segments;
    std::vector<Word> words;
    std::vector<Token> tokens;
    Timings timings;
};

// ---- A loaded model ----

struct Capabilities {
    std::int32_t native_sample_rate = 0;
    std::vector<std::string> languages;
    std::vector<std::string> translate_target_languages;
    TimestampKind max_timestamp_kind = TimestampKind::None;
    bool supports_language_detect = false;
    bool supports_translate = false;
    bool supports_streaming = false;
    bool supports_spec_decode = false;
    std::int64_t max_audio_ms = 0; // 0: no limit
    bool operator==(Capabilities const&) const = default;
};

struct LoadedInfo {
    std::string arch;
    std::string variant;
    std::string backend;
    std::string device;
    std::optional<std::string> device_uuid;
    bool on_gpu = false;
    Capabilities capabilities;
    bool supports_initial_prompt = false;
    bool supports_long_form = false;
    bool supports_vocabulary = false;
    bool operator==(LoadedInfo const&) const = default;
};

// Their descriptions, for messages and logs.
template<>
Type const& type_of<EngineBackend>();
template<>
Type const& type_of<DeviceSelector>();
template<>
Type const& type_of<DeviceInfo>();
template<>
Type const& type_of<TimestampKind>();
template<>
Type const& type_of<RunOptions>();
template<>
Type const& type_of<StreamOptions>();
template<>
Type const& type_of<StreamUpdate>();
template<>
Type const& type_of<StreamText>();
template<>
Type const& type_of<Transcript>();
template<>
Type const& type_of<Capabilities>();
template<>
Type const& type_of<LoadedInfo>();

}
