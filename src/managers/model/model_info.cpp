#include "src/managers/model/model_info.h"

namespace sorvek {

template<>
Type const& type_of<UrlSource>()
{
    static constexpr Field fields[] = {
        field<&UrlSource::url>("url", "The file's address.", Field::Required),
        field<&UrlSource::sha256>("sha256", "The digest that verifies the finished file."),
    };
    static constexpr Type type = record<UrlSource>("UrlSource", "A fixed address.", fields);
    return type;
}

template<>
Type const& type_of<HuggingFaceSource>()
{
    static constexpr Field fields[] = {
        field<&HuggingFaceSource::repo_id>("repo_id", "The repository: organisation, slash, name.", Field::Required),
        field<&HuggingFaceSource::revision>("revision", "The commit.", Field::Required),
    };
    static constexpr Type type
        = record<HuggingFaceSource>("HuggingFaceSource", "A repository of the model hub.", fields);
    return type;
}

template<>
Type const& type_of<ModelSource>()
{
    static constexpr Variant variants[] = {
        variant_with_fields<ModelSource, UrlSource>("Url", "Downloaded from a fixed address."),
        variant_with_fields<ModelSource, HuggingFaceSource>("HuggingFace", "Downloaded from the model hub."),
        variant<ModelSource, LocalSource>("Local", "Found on this disk."),
    };
    static constexpr Type type = union_type<ModelSource>("ModelSource", "Where a model's file comes from.", variants);
    return type;
}

template<>
Type const& type_of<ModelInfo>()
{
    using Model = ModelInfo;
    static constexpr auto required = Field::Required;
    static constexpr Field fields[] = {
        field<&Model::id>("id", "The model's identity.", required),
        field<&Model::name>("name", "The name to show.", required),
        field<&Model::description>("description", "One sentence for the list.", required),
        field<&Model::filename>("filename", "Empty when the model has no file that can be used.", required),
        field<&Model::source>("source", "Where the file comes from.", required),
        field<&Model::size_mb>("size_mb", "The file's size in MiB.", required),
        field<&Model::is_downloaded>("is_downloaded", "Whether the whole file is on this disk.", required),
        field<&Model::is_downloading>("is_downloading", "Whether a download runs.", required),
        field<&Model::partial_size>("partial_size", "Bytes of an interrupted download.", required),
        field<&Model::accuracy_score>("accuracy_score", "0 to 1, more is better.", required),
        field<&Model::speed_score>("speed_score", "0 to 1, more is faster.", required),
        field<&Model::supports_translation>("supports_translation", "Whether it translates into English.", required),
        field<&Model::is_recommended>("is_recommended", "Whether it is put forward.", required),
        field<&Model::supported_languages>("supported_languages", "Codes of the languages that it knows.", required),
        field<&Model::supports_language_selection>(
            "supports_language_selection", "Whether the user can choose the spoken language.", required),
        field<&Model::is_custom>("is_custom", "A file of the user's own, not officially supported.", required),
        field<&Model::supports_streaming>(
            "supports_streaming", "Whether it gives text while the user speaks.", required),
        field<&Model::supports_language_detection>(
            "supports_language_detection", "Whether it detects the spoken language itself.", required),
    };
    static constexpr Type type = record<Model>("ModelInfo", "A speech model.", fields);
    return type;
}

template<>
Type const& type_of<RetiredModel>()
{
    using Model = RetiredModel;
    static constexpr Field fields[] = {
        field<&Model::id>("id", ""),
        field<&Model::name>("name", ""),
        field<&Model::size_mb>("size_mb", ""),
        field<&Model::replacement_repo>("replacement_repo", ""),
    };
    static constexpr Type type = record<Model>("RetiredModel", "A retired ONNX model found on disk.", fields);
    return type;
}

}
