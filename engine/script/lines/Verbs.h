#pragma once

#include "engine/script/lines/Steps.h"
#include "engine/script/lines/Words.h"

namespace engine::script {

Steps StepsOf(std::string_view line);  // none for a comment; throws a Mistake

}  // namespace engine::script
