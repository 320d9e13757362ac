#pragma once
#include "engine/tests/onnx_file.h"

// A model that tells languages apart, for tests: the second of three is always the most probable. It answers with the
// mean of the audio times three fixed numbers, so that must be above 0.
inline std::string language_model()
{
    using namespace onnx;
    return model(
        {
            node("ReduceMean", { "audio" }, { "mean" }, attribute("axes", std::vector { 1 })),
            node("Mul", { "mean", "weights" }, { "probabilities" }),
        },
        { constant("weights", Float, std::vector { 0.125f, 0.5f, 0.25f }, { 1, 3 }) },
        { value("audio", Float, { 1, 0 }) }, { value("probabilities", Float, { 1, 3 }) });
}
