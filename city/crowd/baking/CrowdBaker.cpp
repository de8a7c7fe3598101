/*
 * Turns people's clips into textures that a shader can play without bones: a row per frame, a
 * texel per vertex. AddSkins comes first and only plans: it stacks the clips as blocks in an atlas
 * per person, has the factory make and bind skins, and builds the ragdolls. Bake then skins the
 * meshes frame by frame, writes the texels and registers the meshes to draw. The two halves share
 * the atlas, so the vertex count and block offsets fixed in the first must still hold in the
 * second.
 */
#include "city/crowd/baking/CrowdBaker.h"

#include "engine/animation/AnimationClip.h"
#include "engine/animation/Animator.h"
#include "engine/base/Log.h"
#include "engine/base/Workers.h"
#include "engine/render/Skinning.h"
#include "engine/scene/AssetsIn.h"
#include "engine/scene/Stage.h"

#include <set>

namespace city::CrowdBaker {

namespace {

using Atlas = AnimationTextureDataContainer;

// --- the layout ---

// A tall person takes longer over a stride, and so has a step length of their own at the same speed.
AnimationTextureData LayOutBlock(const ClipData& clip, int frameRate, const PersonRecipe& person, float phase) {
    const std::shared_ptr<const Motion>& motion = clip.Clip->Data();
    const float length = motion->Seconds * (motion->Travel == Zero ? 1 : person.Scale());
    // Rounding up never goes below the rate asked for, and the extra frame stores the end pose
    // beside the start: 0.95 s at 30 frames per second is 28.5, so 29 steps and 30 frames.
    const int steps = static_cast<int>(std::ceil(length * (clip.HasCustomFrameRate ? clip.CustomFrameRate : frameRate)));
    return {{.ClipLength = length,
             .Phase = motion->Loops ? phase * length : 0,
             .FrameCount = steps + 1,
             .Interpolate = clip.Interpolate},
            motion,
            clip.Guid,
            clip.AnimationName(),
            clip.Offset};
}

// A clip that finds no room is left out.
std::unique_ptr<Atlas> LayOutAtlas(PersonRecipe& person, const TemplateClipDataContainer& clips, float phase) {
    auto atlas = std::make_unique<Atlas>();
    atlas->Person = person;
    atlas->SourceMesh = person.NearMesh() + "/baked";
    atlas->atlasWidth = static_cast<int>(Meshes::Find(MeshNamed(person.CrowdMesh()))->Shape.Vertices.size());
    for (const ClipData& clip : clips.clips) {
        if (!clip.Clip) continue;
        AnimationTextureData block = LayOutBlock(clip, clips.frameRate, person, phase);
        // Going on instead of stopping lets a shorter clip further down use the rows that are
        // left.
        if (block.IsEmpty() || block.FrameCount > Texture::LongestSide - atlas->atlasHeight) continue;
        block.VertexCount = atlas->atlasWidth;
        // Blocks follow one another without gaps. With 100 rows in use, a clip of 31 frames starts
        // at row 100 and the next one at 131.
        block.FrameOffset = {0, atlas->atlasHeight};
        atlas->atlasHeight += block.FrameCount;
        atlas->textureDatas.push_back(std::move(block));
    }
    return atlas;
}

// The states come one per animation, in the collection's order. isReported is kept across skins,
// so an animation that fails for ten people is logged once.
void ReportUnbound(const CrowdRecipe& crowd, std::span<const AnimBindingState> states, std::vector<bool>& isReported) {
    for (size_t i = 0; i < states.size(); ++i) {
        const auto& entry = crowd.animations->animations[i];
        if (states[i] != AnimBindingState::Failed || entry.AnimationType == AnimationUseType::Optional || isReported[i])
            continue;
        isReported[i] = true;
        Log::Error("{}: no clip is baked for '{}'. Give {} one of that name or Guid, and at most {} frames in all",
                   crowd.animations->Path(), entry.Name, crowd.clips->Path(), Texture::LongestSide);
    }
}

// --- the textures ---

void Encode(const SkinnedVertex& vertex, uint8_t* position, uint8_t* normal) {
    // A coordinate gets 13 bits: the upper 8 have a colour channel to themselves, the lower 5 are
    // packed with those of the other axes into the two alphas. An x of 1 is 3 from the corner, 3 *
    // 2047.75 + 0.5 = 6143.75, so 6143: 191 in red and 31 in the low bits. The shader that plays
    // the atlas undoes this and must change with it.
    constexpr float Steps = (1 << 13) - 1;
    const Vec3 share = (vertex.Position - Atlas::CubeCorner) * (Steps / Atlas::CubeSide) + 0.5f;
    uint32_t low = 0;
    for (int axis = 0; axis < 3; ++axis) {
        // Clamped before the cast, since a negative float has no defined unsigned value and more
        // than 13 bits would wrap around.
        const auto bits = static_cast<uint32_t>(share[axis] > 0 ? std::min(share[axis], Steps) : 0);
        position[axis] = static_cast<uint8_t>(bits >> 5);
        low |= (bits & 31) << (5 * axis);
        // -1, 0 and 1 become 1, 128 and 255, so a zero component comes back as zero.
        normal[axis] = static_cast<uint8_t>(vertex.Normal[axis] * 127 + 128.5f);
    }
    position[3] = static_cast<uint8_t>(low);
    normal[3] = static_cast<uint8_t>(low >> 8);
}

bool FitsTheCube(const Vec3& position) {
    const Vec3 offset = glm::abs(position - (Atlas::CubeCorner + Atlas::CubeSide / 2));
    return std::max({offset.x, offset.y, offset.z}) <= Atlas::CubeSide / 2;
}

struct Extent {
    float Radius = 0;                 // how far from the middle a vertex ever gets
    std::set<std::string> Flattened;  // the clips that leave the cube
};

// Runs on a worker, so it changes nothing but its own atlas. Footings grows with each call, so an
// atlas may be filled just once.
Extent Fill(Atlas& atlas, const PersonRecipe& person, const Mesh& mesh, const Vec3& middle) {
    for (Texture* texture : {&atlas.texture, &atlas.normalTexture}) {
        texture->Reset({atlas.atlasWidth, atlas.atlasHeight}, PixelFormat::Rgba);
        // A position is split into bits across channels, which blending two texels would garble.
        texture->filter = TextureFilter::Nearest;
    }
    std::vector<uint8_t> positions(mesh.Vertices.size() * 4), normals(positions.size());
    float farthest = 0;
    std::set<std::string> flattened;
    for (const AnimationTextureData& block : atlas.textureDatas) {
        for (int frame = 0; frame < block.FrameCount; ++frame) {
            // From 0 for the first frame to 1 for the last: of 31 frames, number 15 is at 0.5. The
            // 1.0 keeps this from being an integer division.
            PerBone<Placement> bones = person.BonesIn(PoseAt(*block.SourceClip, frame / (block.FrameCount - 1.0)));
            for (Placement& bone : bones) bone.Position += block.BakeOffset;
            const std::vector<SkinnedVertex> vertices = Skin(mesh, bones);
            for (size_t i = 0; i < vertices.size(); ++i) {
                Encode(vertices[i], &positions[i * 4], &normals[i * 4]);
                farthest = std::max(farthest, DistanceSquared(vertices[i].Position, middle));
                if (!FitsTheCube(vertices[i].Position)) flattened.insert(block.AnimationName);
            }
            const Int2 corner = block.FrameOffset + Int2(0, frame), row(block.VertexCount, 1);
            atlas.texture.Write(corner, row, positions);
            atlas.normalTexture.Write(corner, row, normals);
            // One entry per row and in the order of the rows, since FootingAt looks them up by row
            // number.
            atlas.Footings.push_back(
                {bones[Bone::Hips].Position, bones[Bone::LeftToes].Position, bones[Bone::RightToes].Position});
        }
    }
    return {std::sqrt(farthest), std::move(flattened)};
}

// The shader puts every vertex in its place, so those of the mesh only say what its bounds are: the ball that holds all frames.
Mesh MeshToPlay(Mesh mesh, const Vec3& middle, float radius) {
    constexpr Vec3 Axes[] = {Right, Up, Forward};
    mesh.Bones.clear();
    // The first six vertices land on both ends of the three axes and later ones repeat them:
    // vertex 3 is at middle plus radius along Up.
    for (size_t i = 0; i < mesh.Vertices.size(); ++i)
        mesh.Vertices[i].Position = middle + Axes[i / 2 % 3] * (i % 2 ? radius : -radius);
    return mesh;
}

}  // namespace

float SpreadPhase(int index) { return static_cast<float>(std::fmod(index * 0.6180339887, 1.0)); }

SceneObject& MakeFigure(PersonRecipe& person, std::string name) {
    SceneObject& figure = Stage::Current().CreateTemplate(std::move(name));
    Person& body = figure.Add<Person>();
    body.recipe = person;
    body.Build();
    body.Renderer().mesh = person.CrowdMesh();
    return figure;
}

void AddSkins(CrowdSkinFactory& factory, const CrowdRecipe& crowd) {
    const std::vector<PersonRecipe*> people = AssetsIn<PersonRecipe>(crowd.people);
    if (!crowd.animations || !crowd.clips || people.empty()) {
        Log::Error("{}: a crowd needs animations, clips, and a folder with people in it", crowd.Path());
        return;
    }
    // The order matters from here on: AddEntries reads the collection and the atlases, binding
    // needs the skins, and ValidateAnimations sorts what was bound.
    factory.animationCollectionContainer = crowd.animations;
    auto& atlases = factory.animationTextureDataContainer.containers;
    for (PersonRecipe* person : people)
        atlases.push_back(LayOutAtlas(*person, *crowd.clips, SpreadPhase(static_cast<int>(atlases.size()))));
    factory.AddEntries();

    std::vector<bool> isReported(crowd.animations->animations.size());
    for (int skin = 0; skin < factory.SkinCount(); ++skin) {
        ReportUnbound(crowd, factory.AutoBindAnimation(skin), isReported);
        // Looked up through the skin, as a second person of the same name gets no skin and the
        // indices then no longer agree.
        PersonRecipe& person = *factory.GetContainerOf(skin)->Person;
        SceneObject& ragdoll = MakeFigure(person, person.Name() + " ragdoll");
        Ref(ragdoll.Get<Animator>())->controller = crowd.rigController;  // for the pose in which it begins to fall
        ragdoll.Add<PedestrianRagdoll>();
        factory.characterAnimationContainer[skin].Ragdoll = ragdoll;
    }
    factory.ValidateAnimations();
}

void Bake(AnimationTextureDataMultiContainer& atlases) {
    struct Job {
        Atlas& Into;
        const PersonRecipe& Person;
        MeshId Source;
        Vec3 Middle;
        Extent Filled;
    };
    std::vector<Job> jobs;
    for (const auto& atlas : atlases.containers) {
        if (atlas->IsBaked() || atlas->atlasHeight == 0 || !atlas->Person) continue;
        // The radius is measured from this middle and the bounds are laid around it, so both must
        // use the same one. A Height of 1.8 puts it at 0.828.
        jobs.push_back({*atlas, *atlas->Person, MeshNamed(atlas->Person->CrowdMesh()), Up * atlas->Person->Height * 0.46f});
    }
    if (jobs.empty()) return;
    // The workers just read the shared meshes. New ones are added after the run, on the calling
    // thread.
    Workers::Shared().Run(static_cast<int>(jobs.size()), [&](int index) {
        Job& job = jobs[index];
        job.Filled = Fill(job.Into, job.Person, Meshes::Find(job.Source)->Shape, job.Middle);
    });
    std::set<std::string> flattened;
    for (Job& job : jobs) {
        flattened.merge(job.Filled.Flattened);
        const MeshId mesh = MeshNamed(job.Into.SourceMesh);
        // MeshToPlay works on a copy, so the source stays usable for the figures. The far and tiny
        // meshes share the atlas, which is read by vertex number, so their vertices must be
        // numbered as in the near one.
        Meshes::Add(mesh, MeshToPlay(Meshes::Find(job.Source)->Shape, job.Middle, job.Filled.Radius));
        Meshes::Add(FarMesh(mesh), MeshToPlay(Meshes::Find(FarMesh(job.Source))->Shape, job.Middle, job.Filled.Radius));
        Meshes::Add(TinyMesh(mesh), MeshToPlay(Meshes::Find(TinyMesh(job.Source))->Shape, job.Middle, job.Filled.Radius));
    }
    for (const std::string& clip : flattened) {
        Log::Error(
            "The crowd's clip '{}' is drawn flattened. Keep its poses and its Offset within 2 m of the person, and below 3 m",
            clip);
    }
}

}  // namespace city::CrowdBaker
