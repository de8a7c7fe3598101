#pragma once

#include "engine/relay/RoomView.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"
#include "game/match/RemoteBody.h"

namespace game {

class CharacterLocomotion;
class FootEffects;

// Keeps the copies of a character where its owner has it. On a moving platform they stand where it stands on theirs. It needs
// the character's RoomView, which has to find it.
class MPCharacterTransformMonitor final : public Component, public RoomStream {
public:
    RemoteBodySettings remote{.SafePrediction = true, .SafePredictionCheckHeight = 0.85f};
    // Instead of those that are solid for the character.
    std::optional<NamedBits<Layers::Names>> groundLayers, safePredictionLayers;

    Vec3 ReceivedPlace() const { return body_.ReceivedPlace(); }  // in the world

    void WriteState(NetWriter& out) override;
    void ReadState(NetReader& in, const RoomMessage& message) override;

    void OnCreate() override;
    void OnStart() override;
    void OnStep() override;
    void OnFrame() override;

private:
    bool Follows() const;

    Ref<RoomView> view_;
    Ref<CharacterLocomotion> character_;
    Ref<FootEffects> feet_;
    RemoteBody body_;
};

}  // namespace game
