/*
 * Writes Markdown tables of described types from their reflection data. The `fields` command picks
 * the types and prints Document for each; Document makes a row per field and leaves the cells to
 * TypeOf, DefaultOf and RangeOf. Defaults and help texts go through InCell, since a bar or a line
 * break would tear the table.
 */
#include "engine/scene/fields/Documentation.h"

#include "engine/base/Commands.h"
#include "engine/scene/SourceLine.h"
#include "engine/scene/files/Content.h"

#include <algorithm>

namespace engine {

namespace {

std::string InCell(std::string_view text) {
    std::string cell;
    for (const char c : text) cell += c == '|' ? "\\|" : c == '\n' ? " " : std::string(1, c);
    return cell;
}

std::string TypeOf(const Field& field) {
    std::string text = InCell(field.Type->Name);
    // Gives "Mode: Slow, Fast". A number without a name has an empty choice and is passed over.
    const char* separator = ": ";
    for (const std::string_view choice : field.Type->Choices()) {
        if (choice.empty()) continue;
        text += separator;
        text += choice;
        separator = ", ";
    }
    return text;
}

std::string DefaultOf(const Field& field, const TypeInfo& type) {
    const void* standard = type.Default();
    if (!standard) return "";
    TextWriter out;
    field.Type->Save(field.In(standard), nullptr, out);
    // The text may begin with the space that parts words; the bool counts as 0 or 1 characters to
    // skip.
    const std::string_view text = std::string_view(out.Text()).substr(out.Text().starts_with(' '));
    return text.find('\n') == std::string::npos ? std::string(text) : "...";
}

std::string RangeOf(const Field& field) {
    if (!field.HasRange()) return "";
    // An infinite end stands for no limit on that side.
    if (std::isinf(field.Max)) return "from " + LimitInWords(field.Min);
    if (std::isinf(field.Min)) return "up to " + LimitInWords(field.Max);
    return LimitInWords(field.Min) + " to " + LimitInWords(field.Max);
}

int DocumentFields(std::span<const std::string> arguments) {
    Options options(arguments);
    const std::string wanted = options.Text("--type", "");
    options.ExpectNoMore();
    bool found = false;
    for (const TypeInfo* type : TypeInfo::All()) {
        // A short name may fit several types, and then each of them is printed.
        if (!wanted.empty() && !type->IsCalled(wanted)) continue;
        fmt::print("{}\n", Document(*type));
        found = true;
    }
    if (!found) throw UsageError(fmt::format("There is no described type '{}'", wanted));
    return 0;
}
COMMAND("fields", "[--type NAME]", "Lists what settings and components can be told, as Markdown", DocumentFields);

}  // namespace

std::string LimitInWords(double limit) {
    const auto rounded = static_cast<float>(limit);
    // 0.01f widened to a double would print as 0.00999999977 and more digits. It equals its own
    // float again, and printed as that it is 0.01.
    const bool isFloat = limit != std::round(limit) && rounded == limit;
    return isFloat ? fmt::format("{}", rounded) : fmt::format("{}", limit);
}

std::string Document(const TypeInfo& type) {
    // In the order of TypeInfo::Category, whose value is the index.
    constexpr std::string_view kinds[] = {"record", "component", "settings"};
    std::string text = fmt::format("## {}\n\n{}", type.Name, kinds[static_cast<size_t>(type.What)]);
    if (type.Base) text += fmt::format(", extends {}", type.Base->Name);
    text += "\n\n";
    if (type.Fields().empty()) return text;
    text += "| field | type | default | range | unit | meaning |\n|---|---|---|---|---|---|\n";
    for (const Field& field : type.Fields()) {
        if (field.Type == &detail::SourceLineType()) continue;
        text += fmt::format("| {} | {} | {} | {} | {} | {} |\n", field.Name, TypeOf(field), InCell(DefaultOf(field, type)),
                            RangeOf(field), field.Unit, InCell(field.Help));
    }
    return text;
}

}  // namespace engine
