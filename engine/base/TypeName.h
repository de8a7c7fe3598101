#pragma once

#include <string_view>

namespace engine {

namespace detail {

template <typename T>
constexpr std::string_view ReadTypeName() {
    constexpr std::string_view text = __PRETTY_FUNCTION__;
    constexpr auto start = text.find("T = ") + 4;
    constexpr auto end = text.find_first_of(";]", start);
    return text.substr(start, end - start);
}

}  // namespace detail

// The name of a type with its namespaces ("city::PoolEntitySystem"). Works for types that are only declared.
template <typename T>
inline constexpr std::string_view FullTypeName = detail::ReadTypeName<T>();

// The name alone, as log lines and content use it ("PoolEntitySystem").
constexpr std::string_view ShortName(std::string_view full) {
    constexpr std::string_view unnamed = "<unnamed>::";
    auto arguments = full.find('<');
    while (arguments != std::string_view::npos && full.substr(arguments).starts_with(unnamed)) {
        full.remove_prefix(arguments + unnamed.size());
        arguments = full.find('<');
    }
    const auto colon = full.substr(0, arguments).rfind("::");
    return colon == std::string_view::npos ? full : full.substr(colon + 2);
}
template <typename T>
inline constexpr std::string_view TypeName = ShortName(FullTypeName<T>);

}  // namespace engine
