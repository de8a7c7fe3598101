/*
 * Reads the catalogue of drugs from an XML file and answers lookups by kind. Instance builds the
 * shared catalogue on first use; its constructor has ReadDrugs go through the elements and
 * ReadDrug turn each into a DrugInfo. Mistakes travel up as exceptions to the constructor, which
 * logs them and leaves the catalogue empty.
 */
#include "game/hero/DrugFactory.h"

#include "engine/base/Log.h"
#include "engine/scene/Assets.h"
#include "engine/scene/FieldTypes.h"

#include <algorithm>
#include <charconv>
#include <pugixml.hpp>

namespace game {

namespace {

constexpr std::string_view drugConfigXMLUrl = "/Brannock Velmora/Scripts/In Game Classes/XML/DrugInfo.xml";

// Takes a whole number with blanks around it and a leading plus, which from_chars itself would
// refuse. So " +12 " gives 12, while "1.5", "12g" and a missing attribute, which reads as empty
// text, throw.
int32_t ReadNumber(const pugi::xml_node& drug, const char* attribute) {
    const std::string_view text = drug.attribute(attribute).value();
    const size_t first = text.find_first_not_of(" \t\r\n"), last = text.find_last_not_of(" \t\r\n");
    std::string_view number = first == text.npos ? "" : text.substr(first, last + 1 - first);
    if (number.starts_with('+')) number.remove_prefix(1);
    int32_t value = 0;
    const auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), value);
    // The error covers text without digits and numbers too large for 32 bits, and the check of the
    // end covers characters left over.
    if (error != std::errc() || end != number.data() + number.size())
        throw std::runtime_error(fmt::format("{}=\"{}\" is no whole number", attribute, text));
    return value;
}

// Any name that is no kind's means weed.
DrugType KindNamed(std::string_view name) {
    const std::span kinds = detail::ChoicesOfEnum<DrugType>();
    const auto found = name.empty() ? kinds.end() : std::ranges::find(kinds, name);
    // The position in the list becomes the value, so the kinds of DrugType must count up from 0
    // without gaps.
    return found == kinds.end() ? DrugType::Weed : static_cast<DrugType>(found - kinds.begin());
}

DrugInfo ReadDrug(const pugi::xml_node& drug) {
    if (drug.type() != pugi::node_element) throw std::runtime_error("only elements may lie below \"Root\"");
    const std::string name = drug.attribute("name").value();
    return {.drugType = KindNamed(name),
            .id = ReadNumber(drug, "id"),
            .prefab_path = drug.attribute("prefab_path").value(),
            .drugName = name,
            .sellPrice = ReadNumber(drug, "sellPrice"),
            .buyPrice = ReadNumber(drug, "buyPrice")};
}

std::map<DrugType, DrugInfo> ReadDrugs(const std::string& file) {
    pugi::xml_document document;
    // parse_comments keeps XML comments as nodes, so ReadDrug refuses one that lies directly below
    // "Root".
    const pugi::xml_parse_result read = document.load_file(file.c_str(), pugi::parse_default | pugi::parse_comments);
    if (!read) throw std::runtime_error(read.description());
    const pugi::xml_node root = document.child("Root");
    if (!root) throw std::runtime_error("there is no element \"Root\"");
    std::map<DrugType, DrugInfo> drugs;
    for (const pugi::xml_node& each : root) {
        const DrugInfo drug = ReadDrug(each);
        // Names that are no kind's all count as weed, so two of them clash here, as does one of
        // them beside weed itself.
        if (!drugs.emplace(drug.drugType, drug).second)
            throw std::runtime_error(fmt::format("\"{}\" is of a kind that is listed already", drug.drugName));
    }
    return drugs;
}

}  // namespace

const DrugFactory& DrugFactory::Instance() {
    static const DrugFactory catalogue(Assets::Root() + std::string(drugConfigXMLUrl));
    return catalogue;
}

DrugFactory::DrugFactory(const std::string& file) {
    try {
        // Assigned only when the whole file has been read, so a mistake in the last element leaves
        // no half-filled catalogue.
        drug_lib_ = ReadDrugs(file);
    } catch (const std::runtime_error& error) {
        Log::Error("{}: {}. No kind of drug is known", file, error.what());
    }
}

std::optional<DrugInfo> DrugFactory::create_drugInfo(DrugType type) const {
    const auto found = drug_lib_.find(type);
    return found == drug_lib_.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace game
