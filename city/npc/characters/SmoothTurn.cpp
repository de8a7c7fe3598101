#include "city/City.h"
#include "engine/animation/Animator.h"
#include "engine/people/Person.h"
#include "engine/render/Skinning.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

// Bodies turn at once. This lets the person who is seen turn in a moment.
class SmoothTurn : public Component {
public:
    float seconds = 0.07f;

    void OnEnable() override { facing_.reset(); }
    void OnLateFrame() override {
        const auto* person = Owner().Get<Person>();
        const auto* animator = Owner().Get<Animator>();
        if (!person || !person->HasBody() || !animator || !animator->Enabled()) return;  // a ragdoll turns by itself
        const Quat wanted = Owner().Rotation();
        const float share = 1 - std::exp(-GetStage().Time.Now().Delta / seconds);
        facing_ = facing_ ? Slerp(*facing_, wanted, share) : wanted;
        person->Renderer().Owner().SetLocalRotation(Conjugate(wanted) * *facing_);
    }

private:
    std::optional<Quat> facing_;
};
COMPONENT(SmoothTurn) {
    field("seconds", &SmoothTurn::seconds).Range(0.001, 10).Unit("s").Help("After which a third of the turn is left");
}

}  // namespace city
