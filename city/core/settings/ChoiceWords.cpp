/*
 * Keeps readable words for the choices of enumerations, and falls back to the choice's own name
 * where there are none.
 */
#include "city/core/ChoiceWords.h"

#include "engine/scene/Fields.h"

#include <map>

namespace city {

// Created at first use, because static ChoiceWords in other files may register before this file's
// own statics exist.
static std::map<std::string_view, std::vector<std::string_view>>& AllChoiceWords() {
    static std::map<std::string_view, std::vector<std::string_view>> words;
    return words;
}

ChoiceWords::ChoiceWords(std::string_view type, std::vector<std::string_view> words) {
    // Only views are stored, so the texts must last as long as the program, as literals do.
    AllChoiceWords()[type] = std::move(words);
}

std::string_view ChoiceWords::Of(const engine::FieldType& enumeration, size_t number) {
    const auto found = AllChoiceWords().find(enumeration.Name);
    const bool hasWords = found != AllChoiceWords().end() && number < found->second.size();
    return hasWords ? found->second[number] : enumeration.Choices()[number];
}

}  // namespace city
