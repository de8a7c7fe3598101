#pragma once

#include "engine/people/Person.h"

namespace engine {

// The bones must be in the relaxed pose, from which the joints count their limits. The ragdoll is off.
void AddRagdoll(Person& person);
void SwitchRagdoll(Person& person, bool on);

}  // namespace engine
