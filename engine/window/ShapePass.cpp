/*
 * Draws a list of coloured triangles whose corners are already in clip space, so no matrix is
 * applied. The constructor records the layout of a corner in the vertex array; Draw then replaces
 * the buffer's contents and issues a single draw call.
 */
#include "engine/window/ShapePass.h"

namespace engine {

namespace {

constexpr const char* Corners = R"(#version 330 core
layout(location = 0) in vec4 position;  // in clip space
layout(location = 1) in vec4 color;
out vec4 seenColor;
void main() {
    seenColor = color;
    gl_Position = position;
}
)";
constexpr const char* Pixels = R"(#version 330 core
in vec4 seenColor;
out vec4 result;
void main() { result = seenColor; }
)";

}  // namespace

ShapePass::ShapePass() : program_(MakeProgram({Corners}, {Pixels})) {
    glBindVertexArray(arrays_);
    glBindBuffer(GL_ARRAY_BUFFER, corners_);
    glVertexAttribPointer(0, 4, GL_FLOAT, GL_FALSE, sizeof(ShapeCorner), nullptr);
    glVertexAttribPointer(1, 4, GL_FLOAT, GL_FALSE, sizeof(ShapeCorner),
                          reinterpret_cast<const void*>(offsetof(ShapeCorner, Tint)));
    glEnableVertexAttribArray(0);
    glEnableVertexAttribArray(1);
}

void ShapePass::Draw(std::span<const ShapeCorner> corners) {
    glUseProgram(program_);
    glBindVertexArray(arrays_);
    glBindBuffer(GL_ARRAY_BUFFER, corners_);
    // Giving the buffer a whole new store lets the driver hand out fresh memory instead of waiting
    // for an earlier draw that still reads the old corners.
    glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(corners.size_bytes()), corners.data(), GL_STREAM_DRAW);
    glDrawArrays(GL_TRIANGLES, 0, static_cast<GLsizei>(corners.size()));
}

}  // namespace engine
