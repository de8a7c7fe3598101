/*
 * Makes a shader program for each variant of drawing that is asked for and keeps it. Of looks the
 * variant up; if it is new, Compile joins the sources, with defines and constants as switches, and
 * WithUnits ties the samplers to their texture units. A shader piece may supply the body of Move.
 * One that does not compile is remembered and left out, so that its meshes can still be drawn
 * without it.
 */
#include "engine/window/drawing/MeshPrograms.h"

#include "engine/base/Log.h"
#include "engine/render/PlayerInView.h"
#include "engine/window/drawing/Shaders.h"

namespace engine {

namespace {

using Purpose = MeshPrograms::Purpose;
using Widening = MeshPrograms::Widening;

// "vec2 _Offset = vec2(Number(3), Number(4));"
std::string Declaration(const ShaderPiece& piece, const ShaderPiece::Declared& value) {
    const ShaderPiece::Slot slot = piece.SlotOf(value.Name);
    const std::string type = slot.Count == 1 ? "float" : fmt::format("vec{}", slot.Count);
    std::string numbers;
    for (int i = 0; i < slot.Count; ++i) numbers += fmt::format("{}Number({})", i ? ", " : "", slot.First + i);
    return fmt::format("{0} {1} = {0}({2});\n", type, value.Name, numbers);
}

std::string MoveFunction(const ShaderPiece* piece) {
    constexpr const char* Head = "void Move(inout vec3 position, inout vec3 normal) {\n";
    // Without a piece the function is still defined, with an empty body that leaves position and
    // normal as they are.
    if (!piece) return fmt::format("{}}}\n", Head);
    std::string text;
    // GLSL allows uniforms only outside functions, so the textures come before the head, while the
    // values become local variables after it.
    for (const std::string& name : piece->Written().Textures) text += fmt::format("uniform sampler2D {};\n", name);
    text += Head;
    for (const ShaderPiece::Declared& value : piece->Written().Values) text += Declaration(*piece, value);
    // The line directive restarts the count, so that compiler messages give lines of the piece's
    // own text and not of the joined source.
    return text + "#line 1\n" + piece->Written().Text + "\n}\n";
}

// Posts and Lines share a switch; the constant isFlat in Compile tells them apart.
const char* SwitchOf(Widening widening) {
    switch (widening) {
        case Widening::Posts:
        case Widening::Lines:
            return "#define SLIM\n";
        case Widening::Panels:
            return "#define PANEL\n";
        case Widening::Bodies:
            return "#define BODY\n";
        case Widening::Trunks:
            return "#define TRUNK\n";
        case Widening::None:
            break;
    }
    return "";
}

// What shaders know of a PlayerInView.
std::string OpeningNumbers() {
    using View = PlayerInView;
    // The format f writes a decimal point even for whole numbers, 2 as 2.000000, so GLSL reads
    // them as floats.
    return fmt::format(
        "const float chestHeight = {:f}, outline = {:f}, softFrom = {:f}, headroom = {:f};\n"
        "const vec2 roofOpening = vec2({:f}, {:f});\n",
        View::ChestHeight, View::Outline, View::SoftFrom, View::Headroom, View::RoofOpening.x, View::RoofOpening.y);
}

ShaderProgram Compile(const MeshPrograms::Variant& variant) {
    using namespace shaders;
    // Sky, copies and sprites are built without the switches and the piece; those matter for
    // meshes and their shadows.
    if (variant.For == Purpose::Sky) return MakeProgram({Header, SkyCorners}, {Header, SkyPixels});
    if (variant.For == Purpose::Copy) return MakeProgram({Header, CopyCorners}, {Header, CopyPixels});
    if (variant.For == Purpose::Sprite)
        return MakeProgram({Header, Attributes, Lighting, SpriteCorners}, {Header, Lighting, SpritePixels});
    // Both stages get the same switches, so that what one hands over matches what the other
    // expects. The bool is printed as true or false, which GLSL understands.
    const std::string switches =
        fmt::format("const int surfaces = {};\nconst bool isFlat = {};\n{}{}{}{}{}{}{}", variant.Surfaces,
                    variant.Widens == Widening::Lines, variant.IsSkinned ? "#define SKINNED\n" : "",
                    variant.IsTextured ? "#define TEXTURED\n" : "", variant.HasSoftShadows ? "#define SOFT\n" : "",
                    variant.IsOpened ? "#define OPENED\n" + OpeningNumbers() : "", variant.IsThinned ? "#define THINNED\n" : "",
                    SwitchOf(variant.Widens), variant.For == Purpose::SeeThrough ? "#define SEE_THROUGH\n" : "");
    const std::string move = MoveFunction(variant.Piece);
    return MakeProgram({Header, switches.c_str(), Attributes, InstanceNumbers, move.c_str(), MeshCorners},
                       {Header, switches.c_str(), Lighting, variant.For == Purpose::Shadow ? ShadowPixels : MeshPixels});
}

// The one in use stays so, since something may be about to be drawn with it.
Program WithUnits(ShaderProgram id, const ShaderPiece* piece) {
    GLint used = 0;
    glGetIntegerv(GL_CURRENT_PROGRAM, &used);
    Program program(std::move(id));
    program.Use();
    program.Set("shadows", MeshPrograms::ShadowUnit);
    program.Set("instanceNumbers", MeshPrograms::NumbersUnit);
    program.Set("sceneDepth", MeshPrograms::DepthUnit);
    // The piece's textures take units from 1 on in the order of its list, two of them 1 and 2.
    // Whoever binds them has to keep to that order.
    int unit = 1;
    if (piece) {
        for (const std::string& name : piece->Written().Textures) program.Set(name.c_str(), unit++);
    }
    glUseProgram(static_cast<GLuint>(used));
    return program;
}

}  // namespace

Program& MeshPrograms::Of(const Variant& wanted) {
    Variant variant = wanted;
    // Done before the search, so a variant with a broken piece finds the program without one and
    // is not compiled again.
    if (std::ranges::count(broken_, variant.Piece) > 0) variant.Piece = nullptr;
    if (const auto found = programs_.find(variant); found != programs_.end()) return found->second;
    try {
        return programs_.emplace(variant, WithUnits(Compile(variant), variant.Piece)).first->second;
    } catch (const std::runtime_error& error) {
        // With no piece to blame there is nothing to leave out, and the error goes to the caller.
        if (!variant.Piece) throw;
        Log::Error("The shader piece {} is left out. {}", variant.Piece->Name(), error.what());
        broken_.push_back(variant.Piece);
        // Ends after one more round: the piece is now in broken_, so the second call works without
        // it and either succeeds or throws.
        return Of(variant);
    }
}

}  // namespace engine
