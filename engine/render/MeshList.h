#pragma once

#include "engine/render/Camera.h"
#include "engine/render/Horizon.h"
#include "engine/render/Placement.h"
#include "engine/render/PlayerInView.h"
#include "engine/render/ShaderPiece.h"
#include "engine/render/ViewVolume.h"

#include <array>
#include <map>
#include <memory>
#include <span>
#include <vector>

namespace engine {

class InstanceDraft;
class Material;
class MaterialLibrary;
class SceneObject;
class SightLine;
class Texture;
struct LocalToWorld;

// A mesh in its own colours, somewhere in the world.
struct MeshInstance {
    Vec3 Position{0, 0, 0};
    float Scale = 1;
    Quat Rotation = Identity;
    std::array<uint8_t, 4> Tint{255, 255, 255, 255};
};

// An opaque mesh that lies where its vertices say, like a street. It has no name and goes with its owner, so a list adds it
// without looking anything up: a city has thousands.
class Scenery {
public:
    Scenery() = default;
    // `simple` throws the shadow, and is drawn where nobody sees that it is wrong by so many metres. It may be empty.
    explicit Scenery(Mesh mesh, Mesh simple = {}, float error = INFINITY);
    const MeshBounds& Bounds() const { return bounds_; }

private:
    friend class MeshList;
    std::shared_ptr<const Meshes::Entry> mesh_, simple_;  // null when it is empty
    float simpleError_ = INFINITY;
    MeshBounds bounds_;
    int decal_ = 0;
};

// The soft shapes of effects. A sprite is a quad from its position to the tip of its y, as wide to each side as its x where
// it begins and as its z where it ends.
enum class SpriteShape : uint8_t { Puff, Glow, Ribbon };

// One thing to be drawn, as the graphics card reads it. Bytes are shares of 255.
struct DrawnInstance {
    static constexpr float BrightestEmission = 16, AngleStep = Pi / 32768;
    static constexpr int ThinnessSteps = 30;  // and one more leaves nothing
    // The shape is that of a sprite. A thing that hides the player thins out.
    enum StyleBits : uint8_t { AddsLight = 1, PanesOnly = 2, FirstShapeBit = 4, FirstThinnessBit = 8 };

    Placement Place;
    std::array<uint8_t, 4> Tint{255, 255, 255, 255};
    std::array<uint8_t, 4> Emission{0, 0, 0, 0};  // a colour, and its strength as a share of the brightest
    uint8_t Glow = 0, Braking = 0;
    uint8_t Opacity = 255;  // of a mesh's panes, or of a sprite's far end
    uint8_t Style = 0;
    int16_t WheelTurn = 0, Steering = 0;  // in AngleSteps; a sprite takes its pattern from the first

    static int16_t PackAngle(float radians) {
        const float steps = radians * (1 / AngleStep);
        return std::abs(steps) < 1e18f ? static_cast<int16_t>(static_cast<int64_t>(steps)) : 0;  // whole turns wrap away
    }
    static std::array<uint8_t, 4> PackEmission(const Color& color);
};
static_assert(sizeof(DrawnInstance) == 64);

// The light of a clear afternoon.
struct Daylight {
    Vec3 ToSun{-0.46f, 0.72f, -0.52f};
    Color Sun{1.0f, 0.93f, 0.80f};
    float SunStrength = 1.7f;
    float HazeDistance = 6500;  // metres until little is left of a colour
};

struct DrawnLamp {
    Vec3 Position;
    float Range;
    Vec3 Light;  // colour times intensity
};

// What a list is filled for.
struct Viewpoint {
    Camera Eyes;
    uint32_t Layers = ~0u;
    std::optional<Color> Background;  // none: the sky
    int ShadowPixels = 2048;          // 0: no shadows
    float Coarseness = 1;             // see DrawingQuality
    std::optional<PlayerInView> OpensFor;
    std::vector<const SceneObject*> LeavesOut;
    std::optional<Vec3> SeesPastHousesTo;
    std::vector<Vec3> Fires;  // a vehicle that burns there stays whole: one has to see what to run from
    bool IsMain = false;      // what the player sees, and no map
    double Time = 0;          // seconds of the game. Where it stands still, nothing thins out by and by
    Daylight Light;
};

// What instances must have in common to be drawn in one call. Numbers and colours are not among it.
struct DrawState {
    const Meshes::Entry* Mesh = nullptr;
    const ShaderPiece* Shader = nullptr;
    std::array<const Texture*, 1 + ShaderPiece::MostTextures> Textures{};  // the main one, and those of the shader piece
    bool IsMirrored = false;
    bool IsSprite = false;
    bool IsOpened = false;  // it may hide the player
    uint32_t Bones = 0;     // of instances that are skinned

    // For each instance: those of the shader piece, and then a Placement for each bone.
    size_t PieceNumbers() const { return Shader ? static_cast<size_t>(Shader->Numbers()) : 0; }
    size_t Numbers() const { return PieceNumbers() + Bones * sizeof(Placement) / sizeof(float); }
    bool IsThinned() const { return IsOpened && !Mesh->Has(Surface::Wall); }  // a wall gets a hole
    friend bool operator==(const DrawState&, const DrawState&) = default;
};

// All meshes of one frame, each with all of its instances, for the eye and for the sun: what the sun sees throws shadows.
// Between Begin and Finish the threads of `Workers` may add at the same time.
//
//   list.Begin({camera});
//   list.Add(MeshNamed("Taxi"), {.Position = at});
//   list.Finish();
//   renderer.Draw(list, ...);
class MeshList {
public:
    static constexpr int ShadowMaps = 2;  // a sharp one near the camera, a coarse one around it
    static constexpr size_t MostLamps = 8;
    enum View { Eye, FirstShadow, SeeThrough = FirstShadow + ShadowMaps, Views };

    MeshList();
    ~MeshList();

    void Begin(const Viewpoint& viewpoint);
    void Begin(const Camera& camera) { Begin(Viewpoint{.Eyes = camera}); }
    // Only what is in view is kept. An InstanceDraft adds meshes with materials and values.
    void Add(MeshId mesh, const MeshInstance& instance);
    enum class Shown : uint8_t { Everywhere, Picture, Shadow };
    struct SceneryPlace {
        Shown In = Shown::Everywhere;
        float Depth = 0;  // metres that it has sunk into the ground
    };
    void Add(const Scenery& scenery, const SceneryPlace& place = {Shown::Everywhere, 0});
    void AddSprites(std::span<const DrawnInstance> farToNear, const Vec3& center);  // they stay together
    void AddLamp(const DrawnLamp& lamp);
    void Finish();

    const Viewpoint& From() const { return from_; }
    const Camera& Eyes() const { return from_.Eyes; }
    bool Shows(int layer) const { return HasLayer(from_.Layers, layer); }
    bool Sees(const Vec3& center, float radius) const {
        return seen_.Touches(center, radius) && (houses_.IsEmpty() || !houses_.Hides(center, radius));
    }
    // What reaches so far around a place may hide the player.
    bool OpensAround(const Vec3& place, float reach) const { return Distance(place, Eyes().Position) < sightReach_ + reach; }
    // How much a puff of smoke thins out so that one sees the player through it, and so that the eye is never within one.
    float ThinnessOfPuff(const Vec3& center, float radius) const;
    // What is behind these need not be drawn. Add them first, and finish them.
    Horizon& Houses() { return houses_; }
    const Mat4& Matrix(int view) const { return matrices_[view]; }
    float ShadowReach(int map) const { return reaches_[map]; }  // metres from the middle of the map to its border

    // Instances that lie side by side, and the numbers of their shader piece.
    struct Run {
        std::span<const DrawnInstance> Instances;
        const float* Numbers;
    };
    struct Call {
        const DrawState* State;
        std::span<const Run> Runs;
        size_t Count;  // of instances
    };
    // After Finish, in the order of drawing. For the eye near things come first, which hide most, and decals last.
    std::span<const Call> Calls(View view) const { return calls_[view]; }
    std::span<const DrawnLamp> Lamps() const { return lamps_; }  // the nearest
    size_t Count(View view) const;

    // An instance as a test reads it.
    struct Listed {
        const DrawState* State;
        const DrawnInstance* Drawn;
        const float* Numbers;
        std::optional<NamedValue> Get(ValueId name) const;  // none when neither the engine nor its shader piece reads it
    };
    std::vector<Listed> Read(View view) const;

private:
    friend class InstanceDraft;
    using ViewSet = uint32_t;  // a bit for each view
    struct Look;
    struct Block;
    struct Batch;
    struct Layer;
    struct Part;
    struct Group;
    struct Sorting;
    struct Companion;

    Part& PartOfThisThread() const;
    ViewSet ViewsOf(const Vec3& center, float radius, bool throwsShadow) const;
    ViewSet ShadowsOf(const Vec3& center, float radius) const;
    void ForgetOrder();
    std::map<uint32_t, uint8_t> ThinnessOfWholes();
    void AddCompanions();
    void AddVehicleSpots();
    void GroupBatches();
    void FinishOpaque();
    void SortLayers();
    void FinishSeeThrough();

    Viewpoint from_;
    std::array<Mat4, SeeThrough> matrices_;
    ViewVolume seen_;
    Horizon houses_;
    std::array<ViewBox, ShadowMaps> sunlit_;
    std::array<float, ShadowMaps> reaches_{}, shadowErrors_{};
    Vec3 alongShadows_{0, 0, 0};  // so far they fall for each metre down
    float lowestGround_ = 0;
    // A mesh may be wrong by so many metres, and so many more for each metre of its distance.
    float error_ = 0, errorRatio_ = 0;
    std::unique_ptr<const SightLine> sight_;  // null when the camera opens for nobody
    float sightReach_ = 0;                    // metres: what ends farther from the eye hides nobody
    uint32_t filling_ = 0;                    // counts how often the list was begun
    const MaterialLibrary* materials_ = nullptr;
    const NamedValues* globals_ = nullptr;
    std::vector<std::unique_ptr<Part>> parts_;  // one for each thread
    std::unique_ptr<Sorting> sorting_;
    std::array<std::vector<Run>, Views> runs_;
    std::array<std::vector<Call>, Views> calls_;
    std::vector<DrawnLamp> lamps_;
};

struct PlacedMesh {
    Placement Place;
    const Meshes::Entry* Mesh;
    const Meshes::Entry* Far = nullptr;  // has about the same outline, with few triangles. It may be null
};

// An instance on its way into a list. It begins with the values of its material. A thread works on one at a time.
//
//   InstanceDraft draft(list, MeshNamed("Taxi"), MaterialNamed("Ghost"));
//   draft.Set(StandardValue::Steering, 0.3f);
//   draft.AddAt(Placement::Of(position, rotation));
class InstanceDraft {
public:
    InstanceDraft(MeshList& list, MeshId mesh, MaterialId material = MaterialId::None);
    InstanceDraft(MeshList& list, MeshId mesh, const Material& material);

    MeshId Mesh() const { return mesh_; }
    const ShaderPiece* Shader() const { return shader_; }
    bool HasToWarn() const;  // its mesh or material is missing, and adding it will say so
    [[gnu::always_inline]] void Set(ValueId name, const NamedValue& value) {
        if (name.IsStandard()) SetStandard(name, value);
        if (shader_) SetNumbers(shader_->SlotOf(name), value);
    }
    // For loops that look up the slots of the shader piece once for many instances.
    void SetNumber(int index, float number) { numbers_[static_cast<size_t>(index)] = number; }
    // In place of the material's colour, but no more opaque than that.
    void Paint(const Color& color) { drawn_.Tint = PackTint({color.R, color.G, color.B, color.A * drawn_.Tint[3] / 255}); }
    bool IsPainted() const { return (drawn_.Tint[0] & drawn_.Tint[1] & drawn_.Tint[2]) != 255; }  // in any colour but white

    void LeaveOutOfPicture() { isLeftOut_ = true; }  // only its shadow is seen
    // What hangs on that one thins out together with it: a door, a lamp, or what somebody carries. People give their hips.
    void SetObject(const SceneObject& object) { object_ = &object; }
    // Likewise all that have the same number, such as the cars of a train. 0: none has.
    void SetWhole(uint32_t whole) { whole_ = list_.sight_ ? whole : 0; }

    // `skin` bends a mesh that has bones, before it is placed: a SkinPlacement for each.
    void AddAt(const Placement& place, std::span<const Placement> skin = {});
    void AddAt(const LocalToWorld& at);  // cheaper, since nothing is stretched

private:
    friend class MeshList;
    InstanceDraft(MeshList& list, const MeshList::Companion& companion);
    InstanceDraft(MeshList& list, MeshId mesh, uintptr_t key, const Material* material);
    void LookUp(uintptr_t key, const Material* material);
    void Resolve(const Material& material);
    // Inlined with a constant name, only one line of it is left.
    [[gnu::always_inline]] void SetStandard(ValueId name, const NamedValue& value) {
        using enum StandardValue;
        if (name == BaseColor) drawn_.Tint = PackTint(value.AsColor());
        else if (name == EmissionColor) drawn_.Emission = DrawnInstance::PackEmission(value.AsColor());
        else if (name == Glow) drawn_.Glow = PackShare(value.AsNumber());
        else if (name == WheelTurn) drawn_.WheelTurn = DrawnInstance::PackAngle(value.AsNumber());
        else if (name == Steering) drawn_.Steering = DrawnInstance::PackAngle(value.AsNumber());
        else if (name == Braking) drawn_.Braking = PackShare(value.AsNumber());
        else if (name == PaneOpacity) drawn_.Opacity = PackShare(value.AsNumber());
    }
    void SetNumbers(ShaderPiece::Slot slot, const NamedValue& value);

    enum class Form : uint8_t { Near, Simple, Far = Simple + Meshes::Entry::Steps, Tiny, Count };  // several are simple
    void Add(float largestScale, bool isMirrored);
    bool IsPerson() const { return !skin_.empty() || (shader_ && shader_->CountsVertices()); }  // which play baked poses
    bool MustWait() const;
    void AddAsCompanion() const;
    bool ThinOut(bool isNear);
    bool IsGoneWithVehicle() const;
    void AddLayer(uint32_t batch, const Vec3& center, float radius, float distance) const;
    void Warn();
    Form FormFor(float error) const;
    Form NearFormFor(float error) const;
    uint32_t BatchIndex(Form form, bool isMirrored, bool isOpened = false) const;
    uint32_t MakeBatch(Form form, bool isMirrored, bool isOpened) const;
    DrawnInstance& WriteInto(MeshList::Block& block) const;

    MeshList& list_;
    MeshList::Part& part_;
    MeshList::Look& look_;
    MeshId mesh_;
    const ShaderPiece* shader_ = nullptr;
    DrawnInstance drawn_;
    std::span<const Placement> skin_;
    const SceneObject* object_ = nullptr;
    uint32_t whole_ = 0;
    std::optional<uint8_t> leastThinness_;  // as bits of the style. None: it is not known yet with what it thins out
    bool isPart_ = false;                   // of something that has been judged as a whole
    bool isLeftOut_ = false;
    std::array<float, ShaderPiece::MostNumbers> numbers_;
};

}  // namespace engine
