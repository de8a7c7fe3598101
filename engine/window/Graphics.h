#pragma once

// Inside the window room: what belongs to the graphics card, and goes with its owner.
#define GL_GLEXT_PROTOTYPES
#include <GL/glcorearb.h>

#include <initializer_list>
#include <string_view>
#include <utility>

namespace engine {

// A handle that is given back once.
template <void (*Release)(GLuint)>
class GraphicsHandle {
public:
    GraphicsHandle() = default;
    explicit GraphicsHandle(GLuint id) : id_(id) {}
    ~GraphicsHandle() { Reset(); }
    GraphicsHandle(GraphicsHandle&& other) noexcept : id_(std::exchange(other.id_, 0)) {}
    GraphicsHandle& operator=(GraphicsHandle&& other) noexcept {
        std::swap(id_, other.id_);
        return *this;
    }
    operator GLuint() const { return id_; }
    void Reset() {
        if (id_) Release(std::exchange(id_, 0));
    }

private:
    GLuint id_ = 0;
};

namespace detail {
inline void DeleteBuffer(GLuint id) { glDeleteBuffers(1, &id); }
inline void DeleteArrays(GLuint id) { glDeleteVertexArrays(1, &id); }
inline void DeleteTexture(GLuint id) { glDeleteTextures(1, &id); }
inline void DeleteTarget(GLuint id) { glDeleteFramebuffers(1, &id); }
inline void DeleteRenderbuffer(GLuint id) { glDeleteRenderbuffers(1, &id); }
inline void DeleteProgram(GLuint id) { glDeleteProgram(id); }
}  // namespace detail

using GraphicsBuffer = GraphicsHandle<detail::DeleteBuffer>;
using VertexArrays = GraphicsHandle<detail::DeleteArrays>;
using GraphicsTexture = GraphicsHandle<detail::DeleteTexture>;
using DrawTarget = GraphicsHandle<detail::DeleteTarget>;
using Renderbuffer = GraphicsHandle<detail::DeleteRenderbuffer>;
using ShaderProgram = GraphicsHandle<detail::DeleteProgram>;

template <typename Handle>
Handle Make(void (*create)(GLsizei, GLuint*)) {
    GLuint id = 0;
    create(1, &id);
    return Handle(id);
}

bool HasExtension(std::string_view name);

// Throws std::runtime_error with the compiler's words when a source is wrong.
ShaderProgram MakeProgram(std::initializer_list<const char*> vertexSources, std::initializer_list<const char*> fragmentSources);

}  // namespace engine
