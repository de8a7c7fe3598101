#pragma once

#include <string_view>

namespace engine {

class TextReader;

// For field types of other rooms: logs what is wrong with the value that is being read, with file, line and field. Always
// false, as FieldType::Load then says.
bool ReportMisfit(TextReader& in, std::string_view complaint);

}  // namespace engine
