// The body of a dog: tubes around its bones, which grow into each other.
#include "engine/people/dogs/DogSkeleton.h"
#include "engine/render/Mesh.h"
#include "engine/scene/Tween.h"

namespace engine {

namespace {

using enum DogBone;

constexpr Color Brown = Rgb(0x6E4E34), Dark = Rgb(0x46301F), Cream = Rgb(0xBFAE92), Black = Rgb(0x17130F);

// The two bones that a cut follows.
struct Bound {
    // With one bone named, the second is the same and has no share, so `{Head}` follows the head
    // alone.
    DogBone First = Hips, Second = First;
    float Share = 0;  // of the second
};

// A cut across a tube. Its upper side leans back by `Tilt` degrees: at 0 the tube runs along z, at -90 it hangs down.
struct Cut {
    Vec3 Middle;
    float Tilt;
    float Side, Over, Under;  // from the middle
    engine::Bound Bound;
    // Naming one colour gives the whole cut that colour, and naming none makes it brown. `{Head},
    // Cream` is cream all round.
    Color Above = Brown, Below = Above;
};

// Collects tubes into one mesh. SetLeft holds for the tubes added after it, and Take comes last,
// as it works out the normals and gives the mesh away.
class Furrier {
public:
    // What follows is given for the right side, and made on this one.
    void SetLeft(bool isLeft) { isLeft_ = isLeft; }

    // Needs at least one cut. They must follow each other along their own z, which is ahead at a
    // tilt of 0 and down at -90; in the opposite order the faces would look inwards.
    void Tube(std::initializer_list<Cut> cuts, int sides) {
        std::vector<std::vector<uint32_t>> rings;
        for (const Cut& cut : cuts) {
            std::vector<uint32_t>& ring = rings.emplace_back();
            for (int i = 0; i < sides; ++i) {
                // Point 0 is on the upper side, and the next ones go towards +x.
                const float angle = 2 * Pi * static_cast<float>(i) / static_cast<float>(sides);
                const float across = std::sin(angle), up = std::cos(angle);
                // Two half ellipses, which meet at the flanks where `up` is 0, so the back and the
                // belly can have different depths.
                const Vec3 around(across * cut.Side, up * (up > 0 ? cut.Over : cut.Under), 0);
                // At the flank, where `up` is 0, this is still the upper colour in full; at -0.5
                // it is 0.2, and from about -0.62 down just the lower colour is left.
                const float share = std::clamp(1.05f + 1.7f * up, 0.0f, 1.0f);  // the flanks are as the back
                ring.push_back(Add(cut.Middle + AngleAxis(-cut.Tilt, Right) * around, cut, Lerp(cut.Below, cut.Above, share)));
            }
        }
        for (size_t row = 1; row < rings.size(); ++row) {
            for (int i = 0; i < sides; ++i) {
                // The last side goes back to the first point instead of doubling it, so no seam
                // shows in the normals.
                const int next = (i + 1) % sides;
                Quad(rings[row - 1][i], rings[row][i], rings[row][next], rings[row - 1][next]);
            }
        }
        // The ends look opposite ways, so their fans are wound in opposite directions.
        Close(*cuts.begin(), rings.front(), false);
        Close(*(cuts.end() - 1), rings.back(), true);
    }

    Mesh Take() {
        std::vector<Vec3> normals(mesh_.Vertices.size(), Zero);
        for (size_t i = 0; i < mesh_.Triangles.size(); i += 3) {
            const uint32_t* corner = &mesh_.Triangles[i];
            const Vec3& a = mesh_.Vertices[corner[0]].Position;
            // The cross product is as long as twice the triangle's area, so big triangles count
            // for more in the sum. Points are shared within a tube, its ends included, which
            // rounds it; separate tubes share none, and keep a crease where they meet.
            const Vec3 area = Cross(mesh_.Vertices[corner[1]].Position - a, mesh_.Vertices[corner[2]].Position - a);
            for (int j = 0; j < 3; ++j) normals[corner[j]] += area;
        }
        for (size_t i = 0; i < normals.size(); ++i) mesh_.Vertices[i].Normal = PackNormal(NormalizedSafe(normals[i]));
        for (size_t i = 0; i < DogBoneCount; ++i) {
            const auto bone = static_cast<DogBone>(i);
            // Vertices name their bones by the enum's number, so this list must keep the enum's
            // order. The names are those that Dog::Build gives its objects, and the places are
            // those of the resting dog.
            mesh_.Bones.push_back({std::string(dog::NameOf(bone)), dog::PositionOf(bone)});
        }
        return std::move(mesh_);
    }

private:
    uint32_t Add(const Vec3& position, const Cut& cut, const Color& color) {
        // On the left side a cut bound to Hips and RightThigh follows Hips and LeftThigh, since
        // OnLeft leaves the middle bones alone.
        const auto own = [&](DogBone bone) { return static_cast<float>(isLeft_ ? dog::OnLeft(bone) : bone); };
        mesh_.Vertices.push_back({.Position = position * Vec3(isLeft_ ? -1 : 1, 1, 1),
                                  .Normal = {},
                                  .Surface = Surface::Cloth,
                                  .Color = PackTint(color),
                                  .Detail = {own(cut.Bound.First), own(cut.Bound.Second), cut.Bound.Share}});
        return static_cast<uint32_t>(mesh_.Vertices.size() - 1);
    }
    void Triangle(uint32_t a, uint32_t b, uint32_t c) {
        // Mirroring x turns a triangle's winding round, and swapping two corners turns it back, so
        // that it still faces outwards.
        if (isLeft_) std::swap(b, c);
        mesh_.Triangles.insert(mesh_.Triangles.end(), {a, b, c});
    }
    void Quad(uint32_t a, uint32_t b, uint32_t c, uint32_t d) { Triangle(a, b, c), Triangle(a, c, d); }
    void Close(const Cut& cut, const std::vector<uint32_t>& ring, bool isFront) {
        // One more point in the middle of the cut, with a colour halfway between its two, is the
        // hub of the fan.
        const uint32_t middle = Add(cut.Middle, cut, Lerp(cut.Below, cut.Above, 0.5f));
        for (size_t i = 0; i < ring.size(); ++i) {
            const uint32_t here = ring[i], next = ring[(i + 1) % ring.size()];
            isFront ? Triangle(middle, next, here) : Triangle(middle, here, next);
        }
    }

    bool isLeft_ = false;
    Mesh mesh_;
};

void AddTrunk(Furrier& fur) {
    // From the rump to the skull. The cuts lean back as the neck rises, up to 52 degrees. Shares
    // spread a bend over several cuts: the spine has 0.35 at z -0.16 and 0.8 at -0.06. The last
    // cut follows the head alone and ends inside the skull, so the neck's open-looking end is
    // hidden when the head turns.
    fur.Tube({{{0, 0.46f, -0.35f}, 0, .03f, .028f, .032f, {Hips}, Brown, Cream},
              {{0, 0.458f, -0.328f}, 0, .066f, .058f, .072f, {Hips}, Brown, Cream},
              {{0, 0.452f, -0.26f}, 0, .091f, .088f, .098f, {Hips}, Brown, Cream},
              {{0, 0.458f, -0.16f}, 0, .091f, .087f, .085f, {Hips, Spine, 0.35f}, Brown, Cream},
              {{0, 0.455f, -0.06f}, 0, .099f, .089f, .104f, {Hips, Spine, 0.8f}, Brown, Cream},
              {{0, 0.447f, 0.05f}, 0, .108f, .096f, .126f, {Spine, Chest, 0.5f}, Brown, Cream},
              {{0, 0.445f, 0.14f}, 2, .108f, .111f, .128f, {Chest}, Brown, Cream},
              {{0, 0.458f, 0.215f}, 14, .096f, .115f, .112f, {Chest}, Brown, Cream},
              {{0, 0.507f, 0.262f}, 36, .08f, .095f, .096f, {Chest, Neck, 0.6f}, Brown, Cream},
              {{0, 0.57f, 0.3f}, 52, .068f, .077f, .077f, {Neck}, Brown, Cream},
              {{0, 0.632f, 0.334f}, 50, .061f, .064f, .065f, {Neck, Head, 0.6f}, Brown, Cream},
              {{0, 0.665f, 0.36f}, 45, .045f, .045f, .045f, {Head}}},
             14);
}

void AddHead(Furrier& fur) {
    // Each cut follows the head alone, so skull, muzzle and nose keep their shape.
    fur.Tube({{{0, 0.6816f, 0.3138f}, 0, 0.0312f, 0.0288f, 0.0336f, {Head}},
              {{0, 0.6864f, 0.3354f}, 0, 0.0576f, 0.0504f, 0.054f, {Head}},
              {{0, 0.6888f, 0.3786f}, 0, 0.0684f, 0.06f, 0.066f, {Head}, Brown, Cream},
              {{0, 0.6864f, 0.4218f}, -6, 0.0588f, 0.0516f, 0.06f, {Head}, Brown, Cream},
              {{0, 0.672f, 0.4564f}, -12, 0.0444f, 0.0348f, 0.0456f, {Head}, Brown, Cream},
              {{0, 0.6624f, 0.4974f}, -4, 0.0372f, 0.0288f, 0.0372f, {Head}, Cream},
              {{0, 0.66f, 0.5406f}, 0, 0.0324f, 0.0264f, 0.0312f, {Head}, Cream},
              {{0, 0.66f, 0.56f}, 0, 0.0228f, 0.0204f, 0.0216f, {Head}, Cream}},
             12);
    // The nose starts inside the muzzle, at z 0.546 where that ends at 0.56, and sticks out by
    // about 1 cm.
    fur.Tube({{{0, 0.672f, 0.546f}, 0, 0.0108f, 0.0096f, 0.0084f, {Head}, Black},
              {{0, 0.6732f, 0.559f}, 0, 0.0186f, 0.0132f, 0.0132f, {Head}, Black},
              {{0, 0.6708f, 0.5698f}, 0, 0.0144f, 0.0096f, 0.0108f, {Head}, Black}},
             8);
}

// From its tip to the rump.
void AddTail(Furrier& fur) {
    // Beginning at the tip makes the cuts go down and forward, which is the order that Tube needs.
    // The last one is inside the rump and shared equally with the hips, so no gap opens when the
    // tail wags.
    fur.Tube({{{0, 0.665f, -0.515f}, -76, .007f, .007f, .01f, {TailTip}, Cream},
              {{0, 0.62f, -0.5f}, -60, .017f, .017f, .024f, {Tail, TailTip, 0.6f}, Brown, Cream},
              {{0, 0.575f, -0.467f}, -48, .022f, .021f, .03f, {Tail}, Brown, Cream},
              {{0, 0.535f, -0.42f}, -33, .023f, .023f, .03f, {TailRoot, Tail, 0.5f}, Brown, Cream},
              {{0, 0.505f, -0.35f}, -15, .025f, .025f, .028f, {TailRoot}},
              {{0, 0.49f, -0.31f}, 0, .03f, .03f, .03f, {Hips, TailRoot, 0.5f}}},
             8);
}

// An ear hangs down from the edge of the skull.
void AddEarAndEye(Furrier& fur) {
    constexpr float Down = -90;
    // Hanging down, `Side` is the ear's thickness and the other two are its width to the front and
    // back. The first cut stays with the skull and the second is shared, so the ear folds near its
    // root.
    fur.Tube({{{0.0492f, 0.756f, 0.3548f}, Down, 0.0144f, 0.0168f, 0.0156f, {Head}, Dark},
              {{0.0648f, 0.7476f, 0.3592f}, Down, 0.0204f, 0.0288f, 0.0264f, {Head, RightEar, 0.5f}, Dark},
              {{0.0804f, 0.7236f, 0.3667f}, Down, 0.012f, 0.0336f, 0.0288f, {RightEar}, Dark},
              {{0.0888f, 0.6912f, 0.3743f}, Down, 0.009f, 0.0288f, 0.024f, {RightEar}, Dark},
              {{0.0924f, 0.6576f, 0.3808f}, Down, 0.0048f, 0.012f, 0.0108f, {RightEar}, Dark}},
             8);
    // The eye follows the head, so a turn of the ear leaves it in place.
    fur.Tube({{{0.0336f, 0.702f, 0.425f}, 0, 0.0048f, 0.0048f, 0.0048f, {Head}, Black},
              {{0.0396f, 0.702f, 0.4348f}, 0, 0.0114f, 0.0102f, 0.0102f, {Head}, Black},
              {{0.0396f, 0.702f, 0.4423f}, 0, 0.006f, 0.006f, 0.006f, {Head}, Black}},
             6);
}

// The cuts of a leg are level: "over" is its front.
void AddFrontLeg(Furrier& fur) {
    constexpr float Down = -90;
    // Starts at the shoulder's joint, within the trunk, and ends 1 mm above the ground. Around the
    // elbow, at a height of 0.295, the forearm's share goes from 0.3 to 0.8 over two cuts, which
    // keeps the bend from creasing.
    fur.Tube({{{.05f, 0.52f, 0.15f}, Down, 0.0291f, 0.056f, 0.056f, {RightShoulder}},
              {{.062f, 0.45f, 0.185f}, Down, 0.047f, 0.0784f, 0.0672f, {RightShoulder, RightUpperArm, 0.25f}},
              {{.068f, 0.385f, 0.182f}, Down, 0.0459f, 0.0694f, 0.056f, {RightUpperArm}},
              {{.07f, 0.33f, 0.152f}, Down, 0.0358f, 0.0493f, 0.0426f, {RightUpperArm, RightForearm, 0.3f}},
              {{.07f, 0.28f, 0.138f}, Down, 0.0291f, 0.0381f, 0.0336f, {RightUpperArm, RightForearm, 0.8f}},
              {{.069f, 0.21f, 0.141f}, Down, 0.023f, 0.028f, 0.0258f, {RightForearm}},
              {{.068f, 0.14f, 0.146f}, Down, 0.0185f, 0.0202f, 0.0202f, {RightForearm}, Cream},
              {{.068f, 0.105f, 0.149f}, Down, 0.0202f, 0.0207f, 0.0213f, {RightForearm, RightWrist, 0.5f}, Cream},
              {{.068f, 0.065f, 0.156f}, Down, 0.0179f, 0.0185f, 0.0179f, {RightWrist}, Cream},
              {{.068f, 0.04f, 0.168f}, Down, 0.0235f, 0.0269f, 0.0291f, {RightWrist, RightPaw, 0.6f}, Cream},
              {{.068f, 0.018f, 0.18f}, Down, 0.0286f, 0.0381f, 0.0414f, {RightPaw}, Cream},
              {{.068f, 0.001f, 0.18f}, Down, 0.0258f, 0.0358f, 0.0403f, {RightPaw}, Cream}},
             10);
}

void AddHindLeg(Furrier& fur) {
    constexpr float Down = -90;
    // The first two cuts belong partly to the hips, with 0.3 and then 0.7 for the thigh, so the
    // haunch stretches out of the trunk as the leg swings instead of breaking away from it.
    fur.Tube({{{.05f, 0.5f, -0.25f}, Down, 0.0336f, 0.0672f, 0.0672f, {Hips, RightThigh, 0.3f}},
              {{.06f, 0.44f, -0.245f}, Down, 0.0515f, 0.0986f, 0.0952f, {Hips, RightThigh, 0.7f}},
              {{.066f, 0.375f, -0.22f}, Down, 0.0504f, 0.0896f, 0.0874f, {RightThigh}},
              {{.069f, 0.315f, -0.195f}, Down, 0.0403f, 0.065f, 0.0627f, {RightThigh, RightShin, 0.45f}},
              {{.07f, 0.26f, -0.215f}, Down, 0.0302f, 0.047f, 0.047f, {RightShin}},
              {{.069f, 0.21f, -0.262f}, Down, 0.0207f, 0.0325f, 0.0325f, {RightShin}},
              {{.068f, 0.168f, -0.311f}, Down, 0.0185f, 0.0235f, 0.0246f, {RightShin, RightHock, 0.5f}},
              {{.068f, 0.12f, -0.304f}, Down, 0.0162f, 0.0185f, 0.0179f, {RightHock}, Cream},
              {{.068f, 0.065f, -0.29f}, Down, 0.0168f, 0.0179f, 0.0179f, {RightHock}, Cream},
              {{.068f, 0.04f, -0.276f}, Down, 0.0224f, 0.0258f, 0.0291f, {RightHock, RightHindPaw, 0.6f}, Cream},
              {{.068f, 0.018f, -0.264f}, Down, 0.0274f, 0.037f, 0.0403f, {RightHindPaw}, Cream},
              {{.068f, 0.001f, -0.264f}, Down, 0.0246f, 0.0347f, 0.0392f, {RightHindPaw}, Cream}},
             10);
}

Mesh MakeDog() {
    Furrier fur;
    AddTrunk(fur);
    AddHead(fur);
    AddTail(fur);
    // The same numbers serve both sides: first as they are, then mirrored by the furrier.
    for (const bool isLeft : {false, true}) {
        fur.SetLeft(isLeft);
        AddEarAndEye(fur);
        AddFrontLeg(fur);
        AddHindLeg(fur);
    }
    return fur.Take();
}
// Ties MakeDog to the name that Dog::Build gives its renderer.
MESH(DogMesh, MakeDog);

}  // namespace

}  // namespace engine
