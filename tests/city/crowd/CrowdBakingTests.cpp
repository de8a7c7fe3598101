/*
 * Compares the baked crowd with the rigs and clips it was made from, and checks how baking deals
 * with added, missing or broken content. Each test builds a CrowdSquare, often with a callback
 * that alters the recipe before anything is built from it. Baking waits for the first look, so
 * tests that read the textures must look first. The pixel test decodes the textures on the CPU and
 * poses the real rig at the same moments.
 */
#include "Shown.h"
#include "city/crowd/MeshCombiner.h"
#include "city/crowd/graph/AnimatorGraph.h"
#include "engine/base/Log.h"
#include "engine/scene/AssetsIn.h"

#include <set>

namespace city {
namespace {

// As the shader reads it.
SkinnedVertex Decode(const Texture& positions, const Texture& normals, Int2 texel) {
    // Texels are stored row by row with four bytes each.
    const size_t at = static_cast<size_t>(texel.y * positions.Size().x + texel.x) * 4;
    const uint8_t *high = &positions.Bytes()[at], *facing = &normals.Bytes()[at];
    // The two alpha bytes form a 16-bit number whose lower 15 bits hold the five fine bits of x, y
    // and z.
    const int low = high[3] | facing[3] << 8;
    // Eight high and five low bits give 13 per axis, at most 255 * 32 + 31 = 8191.
    const Vec3 bits(high[0] << 5 | (low & 31), high[1] << 5 | (low >> 5 & 31), high[2] << 5 | (low >> 10 & 31));
    // The 13 bits span 4 m, from -2 to 2 in x and z and from -1 to 3 in y, in steps of about half
    // a millimetre. For normals the byte 128 means 0 and 255 means 1.
    return {bits * (4 / 8191.0f) + Vec3(-2, -1, -2), (Vec3(facing[0], facing[1], facing[2]) - 128.0f) / 127.0f};
}

TEST(CrowdBaking, EveryFrameLiesWithinAMillimetreOfThePosedRig) {
    CrowdSquare square(AlwaysCrowd);
    // Without this look the textures would still be unbaked when they are read below.
    square.Look();
    const AnimationBlob& skins = *square.Entities().Single<AnimationBlobReference>().BlobRef;
    ASSERT_EQ(skins.SkinDataArray.size(), AssetsIn<PersonRecipe>("People/PassersBy").size());
    const auto& sources = Assets::Load<TemplateClipDataContainer>("People/Crowd/Clips")->clips;
    for (int skin = 0; skin < std::ssize(skins.SkinDataArray); ++skin) {
        Person& rig = *square.Skins().Rigs()->SpawnSkin(skin)->Get<Person>();
        Animator& animator = *rig.Owner().Get<Animator>();
        const Mesh& mesh = Meshes::Find(MeshNamed(rig.Renderer().mesh))->Shape;
        const MeshBounds bounds = Meshes::Find(skins.SkinDataArray[skin].Mesh)->Bounds;
        float farthest = 0, mostTurned = 0, outside = 0;
        for (const AnimationData& clip : square.Skins().CrowdSkins()->GetSkinData(skin)->Animations) {
            // Each clip gets a controller with a single state, so that no transition or blend can
            // disturb the pose.
            animator.controller = Assets::Create<AnimatorController>("Posing");
            const Ref<AnimationClip>& source = std::ranges::find(sources, clip.ClipName, &ClipData::AnimationName)->Clip;
            animator.controller->layers = {{.States = {{.Name = "Pose", .Clip = source}}}};
            const Material& material =
                Material::Find(skins.LookOf(skin, skins.FindClip(skin, clip.AnimationHash)->MinMeshIndex).Material);
            const auto value = [&](const char* name) { return material.Get(name)->Numbers; };
            const Texture &positions = *material.GetTexture("_AnimTex"), &normals = *material.GetTexture("_NormalTex");
            ASSERT_EQ(value("_VertexCount").x, mesh.Vertices.size());
            for (int frame = 0; frame < value("_FrameCount2").x; ++frame) {
                // The frame divided by _FrameStepInv is a time in seconds, and dividing by the
                // state's length turns it into the 0 to 1 that Play expects.
                animator.Play("Pose", {.NormalizedTime = frame / value("_FrameStepInv").x / animator.CurrentState().Length});
                // Advancing by 0 applies the pose without moving on in time.
                animator.Advance(0);
                // Each frame has its own row below the clip's offset, and each vertex its own
                // column, so x grows by one per vertex.
                Int2 texel = Int2(value("_FrameOffset")) + Int2(0, frame);
                for (const SkinnedVertex& posed : Skin(mesh, rig.Renderer().PosedBones())) {
                    const SkinnedVertex baked = Decode(positions, normals, texel);
                    farthest = std::max(farthest, DistanceSquared(baked.Position, posed.Position));
                    mostTurned = std::max(mostTurned, DistanceSquared(baked.Normal, posed.Normal));
                    // The baked vertices must lie in the mesh's bounding sphere, or a person could
                    // be culled while a limb is still in view.
                    outside = std::max(outside, Distance(baked.Position, bounds.Center) - bounds.Radius);
                    ++texel.x;
                }
            }
        }
        EXPECT_LT(std::sqrt(farthest), 0.001f) << rig.Name();
        EXPECT_LT(std::sqrt(mostTurned), 0.02f) << rig.Name();
        EXPECT_LT(outside, 0.001f) << rig.Name();
    }
}

TEST(CrowdBaking, NothingIsBakedUntilSomebodyLooks) {
    CrowdSquare square(AlwaysCrowd, FewPeople);
    square.Add(1, Zero);
    // A whole second of simulation without a look must not start the baking.
    square.Run(1);
    const auto& atlas = *square.Skins().CrowdSkins()->GetContainerOf(1);
    EXPECT_FALSE(atlas.IsBaked());
    // PeopleDrawn looks at the square, and that is what bakes the atlas checked in the next line.
    ASSERT_EQ(PeopleDrawn(square).size(), 1u);
    EXPECT_TRUE(atlas.IsBaked());
    EXPECT_EQ(PeopleDrawn(square)[0].State->Textures[1], &atlas.texture);
    EXPECT_EQ(square.Look().Count(MeshList::SeeThrough), 1u) << "the spot on the ground";
}

TEST(CrowdBaking, NoTwoSkinsKeepStepAndEachHasItsRagdoll) {
    CrowdSquare square(AlwaysCrowd);
    const AnimationBlob& skins = *square.Entities().Single<AnimationBlobReference>().BlobRef;
    const std::vector<PedestrianRagdoll*> ragdolls = square.Skins().CrowdSkins()->GetPrefabs();
    std::set<int> moments;
    for (int skin = 0; skin < std::ssize(ragdolls); ++skin) {
        const ClipBlobData walk = skins.GetClipData(skin, AnimUtils::StringToHash("Walking"));
        // The start within the walk is cut to whole hundredths of the cycle, and insert reports
        // false when another skin already has that one.
        EXPECT_TRUE(moments.insert(static_cast<int>(walk.SharedTime(0) / walk.ClipLength * 100)).second);
        // The ragdoll list must follow the order of the rigs, or people would fall down as
        // somebody else.
        EXPECT_EQ(ragdolls[skin]->Owner().Get<Person>()->recipe,
                  square.Skins().Rigs()->GetEntry(skin)->Skin->Get<Person>()->recipe);
    }
}

// The optional animations stand first, so that no clip has the position of its animation.
TEST(CrowdBaking, AnAddedClipIsFoundByGuidOrByALikeName) {
    CrowdSquare square(AlwaysCrowd, [](CrowdRecipe& crowd, SceneObject& root) {
        FewPeople(crowd, root);
        auto& animations = crowd.animations->animations;
        const auto add = [&](const char* name, int instances) {
            // Inserting at the front reverses the order of the calls and pushes the standard
            // animations back by four places.
            animations.insert(animations.begin(), {name, true, false, instances, AnimationUseType::Optional, name});
        };
        add("Surrender", 3), add("Fast Walk", 4), add("Dance", 5), add("Hit", 6);
        const auto clip = [](const char* name) { return Assets::Load<AnimationClip>(fmt::format("People/Clips/{}", name)); };
        // The three clips try three ways to match: by Guid, by a name that differs in case,
        // separator and a trailing digit, and by a name that merely begins with the animation's.
        crowd.clips->clips.push_back({.Clip = clip("HandsUp"), .Guid = "Surrender"});
        crowd.clips->clips.push_back({.Clip = clip("FastWalk"), .CustomAnimationName = "fast_walk2"});
        crowd.clips->clips.push_back({.Clip = clip("HitFront")});
    });
    const AnimationBlob& skins = *square.Entities().Single<AnimationBlobReference>().BlobRef;
    // Dance has no clip and HitFront is not alike enough to Hit, so both get no instances. The
    // others keep the number that was asked for.
    const std::pair<const char*, int> instances[] = {{"Surrender", 3}, {"Fast Walk", 4}, {"Dance", 0},
                                                     {"Hit", 0},       {"Idle", 1},      {"StandToSit", 10}};
    for (const auto& [name, count] : instances) {
        const ClipBlobData clip = skins.GetClipData(1, AnimUtils::StringToHash(name));
        EXPECT_EQ(clip.MaxMeshIndex - clip.MinMeshIndex, count) << name;
    }
    // At position 2 among the animations now stands Fast Walk, so getting Running shows that the 2
    // is not counted there.
    EXPECT_EQ(square.Skins().CrowdSkins()->GetSavedAnimationHash(1, 2), AnimUtils::StringToHash("Running"));
}

TEST(CrowdBaking, CombinedMeshesShareTheirBones) {
    const Mesh parts[] = {MakeMeshes({}).Crowd, MakeMeshes({.Top = TopGarment::Coat}).Crowd};
    const Mesh combined = MeshCombiner::CombineFast(parts);
    EXPECT_EQ(combined.Vertices.size(), parts[0].Vertices.size() + parts[1].Vertices.size());
    // The vertices add up but the bones do not, so both parts can be posed with one set.
    EXPECT_EQ(combined.Bones.size(), BoneCount);
}

TEST(CrowdBaking, BrokenContentIsReportedOnceAndTheRestGoesOn) {
    // The capture must come before the square, because some of the content is already reported
    // while that is being built.
    LogCapture log;
    CrowdSquare square(AlwaysCrowd, [](CrowdRecipe& crowd, SceneObject& root) {
        FewPeople(crowd, root);
        std::erase_if(crowd.clips->clips, [](const ClipData& clip) { return clip.AnimationName() == "StandToSit"; });
        // The encoding ends 2 m from the centre, so a shift of 1.95 m pushes parts of the body
        // beyond it, where they are flattened.
        crowd.clips->clips.front().Offset = Forward * 1.95f;
        // The copied layer repeats a hash and the next one names an entry node that does not
        // exist. Each has to be reported without stopping the rest.
        crowd.graph->layers.push_back(crowd.graph->layers.back());
        crowd.graph->layers.push_back({.EntryNode = "nowhere"});
    });
    // There is no skin 99. This person must be passed over quietly and must not get stuck in a
    // transition.
    const Entity person = square.Add(0, Zero), nobody = square.Add(99, Zero);
    square.Run(1);
    square.SetCustomState(person, AnimationState::StandToSit);
    square.SetCustomState(nobody, AnimationState::StandToSit);
    square.Run(0.1f);
    // Without the clip for sitting down, the person goes straight on to the one that follows it.
    EXPECT_EQ(ClipsDrawn(square, person), std::vector<std::string>{"SittingIdle"});
    EXPECT_FALSE(square.Entities().IsOn<HasAnimTransitionTag>(nobody));
    // One error for each of the four broken pieces; neither the frames that pass nor the person
    // without a skin may add more.
    EXPECT_EQ(log.Count(LogLevel::Error), 4);
    EXPECT_TRUE(log.Contains("clip 'Idle' is drawn flattened"));
    EXPECT_TRUE(log.Contains("no clip is baked for 'StandToSit'"));
    EXPECT_TRUE(log.Contains("Duplicate hash 218910086"));
    EXPECT_TRUE(log.Contains("layer index 3. Entry node is null"));
}

}  // namespace
}  // namespace city
