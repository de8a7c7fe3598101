#pragma once

#include "engine/render/ShaderPiece.h"
#include "engine/window/Graphics.h"

#include <map>
#include <unordered_map>

namespace engine {

// A program, and the places of its uniforms by their names, which must be literals.
class Program {
public:
    explicit Program(ShaderProgram id) : id_(std::move(id)) {}

    void Use() const { glUseProgram(id_); }
    GLint operator[](const char* name) {
        const auto [known, isNew] = places_.try_emplace(name, -1);
        if (isNew) known->second = glGetUniformLocation(id_, name);
        return known->second;
    }
    void Set(const char* name, const Mat4& matrix) { glUniformMatrix4fv((*this)[name], 1, GL_FALSE, &matrix[0][0]); }
    void Set(const char* name, const Vec3& value) { glUniform3fv((*this)[name], 1, &value.x); }
    void Set(const char* name, Vec2 value) { glUniform2f((*this)[name], value.x, value.y); }
    void Set(const char* name, float value) { glUniform1f((*this)[name], value); }
    void Set(const char* name, int value) { glUniform1i((*this)[name], value); }

private:
    ShaderProgram id_;
    std::unordered_map<std::string_view, GLint> places_;
};

// The variants of the shaders, each compiled when it is first needed.
class MeshPrograms {
public:
    // The textures of a DrawState lie on the units before these.
    static constexpr int ShadowUnit = 1 + ShaderPiece::MostTextures, NumbersUnit = ShadowUnit + 1, DepthUnit = ShadowUnit + 2;

    enum class Purpose : uint8_t { Opaque, SeeThrough, Shadow, Sprite, Sky, Copy };
    // What would blink where it is thinner than a pixel.
    enum class Widening : uint8_t { None, Posts, Lines, Panels, Bodies, Trunks };
    struct Variant {
        Purpose For = Purpose::Opaque;
        const ShaderPiece* Piece = nullptr;
        uint32_t Surfaces = 0;  // that a mesh may have, as a bit for each
        bool IsTextured = false, HasSoftShadows = false, IsSkinned = false;
        bool IsOpened = false, IsThinned = false;  // see DrawState
        Widening Widens = Widening::None;
        friend auto operator<=>(const Variant&, const Variant&) = default;
    };
    // A piece that does not compile is left out, after an error in the log.
    Program& Of(const Variant& variant);

private:
    std::map<Variant, Program> programs_;
    std::vector<const ShaderPiece*> broken_;
};

}  // namespace engine
