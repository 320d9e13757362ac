#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace sorvek {

// The models that the program knows from the start: where each lies on the model hub, what it can do, how good and how
// fast it is. catalog.json holds them, made by generate.py and built into the program.

struct CatalogCaps {
    bool streaming = false; // transcribes while the user speaks
    bool translate = false;
    bool language_detection = false;
    bool timestamps = false;
};

struct CatalogFile {
    std::string filename;
    std::uint64_t size = 0; // in bytes
    std::string sha256;     // in lower-case hexadecimal digits
};

struct CatalogModel {
    std::string id;
    std::string name;
    std::string description; // may be empty
    std::string repository;  // on the model hub: "organisation/name"
    std::string revision;    // the commit to download
    std::string family;
    std::vector<std::string> languages; // as the model names them: some with a region
    CatalogCaps capabilities;
    std::string quant; // the quantisation to download, a key of `files`
    std::string role;  // "asr" transcribes speech, "langid" detects the language; others are helpers
    std::optional<std::string> min_engine;
    std::map<std::string, CatalogFile> files; // by quantisation

    // The file to download. Null when `quant` names none.
    CatalogFile const* selected_file() const;
};

struct AccuracyCell {
    double error = 0; // percentage of wrong words
};

// How many seconds of audio the model transcribes in one. Empty where nobody measured it.
struct Performance {
    std::optional<double> accelerated;
    std::optional<double> cpu;
};

struct ModelResults {
    std::map<std::string, AccuracyCell> accuracy; // by canonical language code
    Performance performance;
};

struct ModelCatalog {
    std::uint32_t schema = 0;
    std::string ostrel; // the version of the speech engine that the catalog was made for
    std::optional<std::string> language_detector;
    std::vector<CatalogModel> models;
    std::map<std::string, ModelResults> results; // by model id
};

// The model that tells spoken languages apart, as those who download and run it need it.
struct LanguageDetectorSource {
    std::string repository;
    std::string revision;
    std::string filename;
    std::string sha256;
    std::vector<std::string> languages; // in the detector's own spelling
    std::uint64_t size = 0;
};

// Any thread may call these. The first call reads the catalog, every further one gives the same object.
ModelCatalog const& model_catalog();
std::optional<LanguageDetectorSource> const& language_detector_source();

// Whether some speech model knows the language. Takes a normalised code.
bool is_catalog_language(std::string_view code);

// The steps behind them. A text that is no catalog for this program is a fault of the build: it throws.
ModelCatalog parse_model_catalog(std::string_view text);
std::optional<LanguageDetectorSource> find_language_detector_source(ModelCatalog const&);

}
