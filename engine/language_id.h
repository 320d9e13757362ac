#pragma once
#include "engine/model_file.h"
#include "engine/onnx.h"

namespace ostrel {

// Tells by ear which language is spoken. The model is a part "model.onnx" with an input "audio", float [1, samples],
// and an output "probabilities" with a value for each of the file's `stt.langid.labels`.
class LanguageId {
public:
    static Result<LanguageId> load(ModelFile&);

    struct Candidate {
        std::int64_t id; // the label's place in the model
        float p;
    };
    struct Answer {
        std::vector<Candidate> candidates; // the most probable first
        float allowed_mass = 0;            // their probabilities together
    };
    // Only allowed labels become candidates. None given: every label.
    Result<Answer> identify(std::span<float const> samples, std::span<std::string const> allowed);

    std::string const& label(std::int64_t id) const { return m_labels[static_cast<std::size_t>(id)]; }

private:
    LanguageId(OnnxModel model, std::vector<std::string> labels)
        : m_model(std::move(model))
        , m_labels(std::move(labels))
    {
    }
    OnnxModel m_model;
    std::vector<std::string> m_labels;
};

}
