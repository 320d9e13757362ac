#include "libs/engine_binding/errors.h"

#include "libs/base/speech.h"

#include <limits>

#include <fmt/format.h>

namespace sorvek {

using Kind = OstrelError::Kind;

// ---- Voice activity ----

EngineResult<OstrelVadSession> open_vad_session(std::shared_ptr<OstrelModel> model)
{
    auto info = made_by(ostrel_vad_info_init);
    if (auto const read = check(ostrel_vad_get_info(model->handle(), &info), "vad info"); !read)
        return std::unexpected(read.error());
    if (info.sample_rate != speech_rate || info.frame_length < 1)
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
