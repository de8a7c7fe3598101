/*
 * Runs particle effects, trails and lamps on a stage in steps of 0.02 s and checks both the
 * particles themselves and what the camera is given to draw. The fixture sets an effect of 20
 * particles per second for 2 s without speed or variety, so counts and places can be worked out
 * exactly.
 */
#include "Looking.h"
#include "engine/base/Random.h"
#include "engine/render/Effects.h"

namespace engine {
namespace {

class Effects : public Looking {
protected:
    Effects() {
        effect.Clear();
        effect.duration = 2;
        effect.rate = 20;
        effect.speed = 0;
        effect.variety = 0;
    }
    std::vector<ParticleEffect::Particle> Particles() const {
        std::vector<ParticleEffect::Particle> particles;
        effect.CollectParticles(stage.Time.Now().Elapsed, particles);
        return particles;
    }

    // Made before the constructor's body runs, which then sets it up. The stage comes from the
    // base class and so exists already.
    ParticleEffect& effect = stage.Create("Effect").Add<ParticleEffect>();
};

TEST_F(Effects, EndWhenTheLastParticleHasGoneSeenOrNot) {
    const uint32_t random = SharedRandom().State();
    for (const bool isSeen : {true, false}) {
        effect.Play();
        // Births end after 2 s, at frame 100, and the last particle lives 1 s longer, which makes
        // 150 frames.
        for (int frame = 1; frame <= 150; ++frame) {
            ASSERT_TRUE(effect.IsPlaying()) << frame;
            stage.Frame(0.02f);
            ASSERT_EQ(effect.IsEmitting(), frame < 100);
            // The second round never looks, as an effect must end without being drawn. The last 5
            // frames are left out because the final particles have almost faded.
            if (isSeen && frame < 145) {
                ASSERT_FALSE(See(MeshList::SeeThrough).empty()) << frame;
            }
        }
        EXPECT_FALSE(effect.IsPlaying());
        EXPECT_TRUE(See(MeshList::SeeThrough).empty());
    }
    // Effects must not draw from the shared generator, or looks would change the course of a game.
    EXPECT_EQ(SharedRandom().State(), random);
}

TEST_F(Effects, LeaveTheirParticlesBehindAsTheyWereBorn) {
    effect.Play();
    effect.Owner().SetPosition({-5, 0, 0});  // pools move an effect after they have started it
    Pass(0.42f);
    effect.Owner().SetPosition({5, 0, 0});
    effect.startSize = 3;
    effect.startColor = Rgb(0xFF0000);
    effect.startLifetime = 5;
    Pass(0.42f);
    // One birth each 0.05 s from 0 to 0.80 makes 17 within 0.84 s: 9 at the old place and 8 at the
    // new one.
    EXPECT_EQ(Particles().size(), 17u);
    for (const auto& particle : Particles()) {
        const bool isNew = particle.Position.x > 0;
        EXPECT_EQ(std::abs(particle.Position.x), 5);
        EXPECT_EQ(particle.Size, isNew ? 3 : 1);
        EXPECT_EQ(particle.Tint.G, isNew ? 0 : 1);
    }
    effect.Stop();
    Pass(2);
    EXPECT_EQ(Particles().size(), 8u) << "those with the long life";
    EXPECT_TRUE(effect.IsPlaying());
    effect.Owner().SetActive(false);
    EXPECT_FALSE(effect.IsPlaying());
}

TEST_F(Effects, OfAFastCarHaveNoGaps) {
    effect.startSize = 0.5f;
    effect.startLifetime = 0.5f;
    const auto drive = [&](float carry) {
        effect.carry = carry;
        effect.Clear();
        effect.Play();
        for (int frame = 0; frame < 50; ++frame) {
            effect.Owner().SetPosition({frame * 0.4f, 0, 0});  // 20 m/s, so a puff is born in each metre
            stage.Frame(0.02f);
        }
        return Particles();
    };
    // Each puff is smeared over the metre that lies between two births.
    for (const auto& puff : drive(0)) EXPECT_NEAR(puff.Smear.x, 1, 0.01f);
    const float car = effect.Owner().Position().x;
    // Within its life of 0.5 s a puff would fall up to 10 m behind. Carried along by 0.9 it loses
    // a tenth of that, about 1 m.
    for (const auto& flame : drive(0.9f)) EXPECT_GT(flame.Position.x, car - 1.2f) << "it stays with its engine";
}

TEST_F(Effects, TemplatesPlayAndStopAsOne) {
    for (const char* name : {"Explosion", "Smoke", "Sparks", "WaterJet", "MuzzleFlash"}) {
        SCOPED_TRACE(name);
        ParticleEffect& copy = *stage.Copy(*Assets::LoadTemplate(std::string("Effects/") + name)).Get<ParticleEffect>();
        copy.Play();
        Pass(0.02f);
        EXPECT_FALSE(See(MeshList::SeeThrough).empty());
        // The parts of a template have to share one draw call.
        EXPECT_EQ(list.Calls(MeshList::SeeThrough).size(), 1u);
        copy.Stop();
        Pass(copy.LongestLife() + 0.02f);
        EXPECT_FALSE(copy.IsPlaying());
        EXPECT_TRUE(See(MeshList::SeeThrough).empty());
    }
}

TEST_F(Effects, SmokeIsThinBeforeThePlayerAndTheEye) {
    effect.startSize = 3;
    effect.Play();
    Pass(0.5f);
    const auto opacityFor = [&](const Vec3& player) {
        view.Fill(list, {.Eyes = camera.View(), .OpensFor = PlayerInView{player}}, DrawnScene::Of(stage));
        // The strongest puff counts, so a low result means that all of them are thin.
        int most = 0;
        for (const auto& puff : list.Read(MeshList::SeeThrough)) most = std::max<int>(most, puff.Drawn->Tint[3]);
        return most;
    };
    EXPECT_LT(opacityFor({0, -1, 8}), 20);
    EXPECT_GT(opacityFor({12, -1, 8}), 200) << "he stands beside it";
    EXPECT_GT(opacityFor({0, -1, -3}), 200) << "he stands before it";
    // The eye is now 1 m from smoke of size 3, so it thins out wherever the player stands.
    camera.Owner().SetPosition({0, 0, -1});
    EXPECT_LT(opacityFor({12, -1, 8}), 20);
}

TEST_F(Effects, ATrailFollowsItsObjectAndFades) {
    Trail& trail = stage.Create("Bullet").Add<Trail>();
    for (int frame = 0; frame < 50; ++frame) {
        trail.Owner().SetPosition({frame * 0.1f, 0, 0});
        stage.Frame(0.02f);
    }
    const auto ribbon = See(MeshList::SeeThrough);
    // The last step ends at 4.9 and the object makes 5 m/s, so 0.3 s are 1.5 m. The tolerance is
    // about one step of 0.1.
    EXPECT_NEAR(ribbon.front().Drawn->Place.Position.x, 3.4f, 0.11f) << "0.3 s behind";
    EXPECT_EQ(ribbon.back().Drawn->Place.Position, trail.Owner().Position());
    Pass(0.4f);
    EXPECT_TRUE(See(MeshList::SeeThrough).empty());
}

TEST_F(Effects, TheNearestLampsShine) {
    // Created from far to near, so the order of creation cannot pass for the order by distance.
    // The nearest, at 0, is switched off below, which leaves 1 to 8.
    for (int i = 20; i >= 0; --i) stage.Create("Lamp").Add<PointLamp>().Owner().SetPosition({0, 0, i});
    stage.FindAll<PointLamp>().back()->SetEnabled(false);
    See();
    ASSERT_EQ(list.Lamps().size(), MeshList::MostLamps);
    EXPECT_EQ(list.Lamps().front().Position.z, 1);
    EXPECT_EQ(list.Lamps().back().Position.z, 8);
}

}  // namespace
}  // namespace engine
