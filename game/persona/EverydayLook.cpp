#include "engine/net/Wire.h"
#include "engine/people/Person.h"
#include "engine/render/Skinning.h"
#include "engine/scene/Describe.h"
#include "game/world/NetPlayer.h"

namespace game {

// What a player wears as long as he has chosen nothing. It follows from his name, so that friends tell each other apart, and
// every peer finds the same.
struct EverydayLook : NetworkComponent {
    std::vector<Ref<PersonRecipe>> looks;

    void OnStartClient() override {
        const Person* person = Owner().Get<Person>();
        const NetPlayer* player = Owner().Get<NetPlayer>();
        if (looks.empty() || !person || !person->HasBody() || !player) return;
        const auto drawn = static_cast<uint32_t>(StableHash(*player->username)) % looks.size();
        if (looks[drawn]) person->Renderer().mesh = looks[drawn]->NearMesh();
    }
};
COMPONENT(EverydayLook) { field("looks", &EverydayLook::looks); }

}  // namespace game
