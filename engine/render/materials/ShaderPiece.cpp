/*
 * A shader piece enters itself by name when it is constructed and lays out the numbers of its
 * declared values in one row, so that a value's index leads to its place there.
 */
#include "engine/render/ShaderPiece.h"

#include "engine/render/meshes/Libraries.h"

#include <fmt/core.h>

#include <map>

namespace engine {

namespace {

std::map<std::string_view, const ShaderPiece*>& Pieces() {
    static std::map<std::string_view, const ShaderPiece*> pieces;
    return pieces;
}

}  // namespace

ShaderPiece::ShaderPiece(std::string_view name, Source source) : name_(name), source_(std::move(source)) {
    for (const Declared& value : source_.Values) {
        if (value.Count < 1 || value.Count > 4)
            throw std::logic_error(fmt::format("{} of the shader piece {} must have 1 to 4 numbers", value.Name, name));
        const size_t index = ValueId(value.Name).Index();
        slots_.resize(std::max(slots_.size(), index + 1));
        // Offsets add up in the order of declaration: values of 3, 1 and 2 numbers begin at 0, 3
        // and 4, and numbers_ ends at 6.
        slots_[index] = {numbers_, value.Count};
        numbers_ += value.Count;
    }
    countsVertices_ = source_.Text.find("gl_VertexID") != std::string::npos;
    textures_.assign(source_.Textures.begin(), source_.Textures.end());
    if (numbers_ > MostNumbers || textures_.size() > MostTextures) {
        throw std::logic_error(
            fmt::format("The shader piece {} reads more than {} numbers or {} textures", name, MostNumbers, MostTextures));
    }
    // Comes last, so a piece that threw above is never found. The table keeps a bare pointer: the
    // piece must stay where it is for as long as anyone may look it up.
    Pieces()[name] = this;
}

const ShaderPiece* ShaderPiece::Find(std::string_view name) {
    if (const auto found = Pieces().find(name); found != Pieces().end()) return found->second;
    WarnOnce(fmt::format("Materials. There is no shader piece \"{}\"", name));
    return nullptr;
}

}  // namespace engine
