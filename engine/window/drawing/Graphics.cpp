/*
 * Builds shader programs and looks up extensions of the driver. MakeProgram compiles a vertex and
 * a fragment shader, each from several strings that OpenGL joins in order, and links them; a
 * failure throws std::runtime_error.
 */
#include "engine/window/Graphics.h"

#include <stdexcept>
#include <string>

namespace engine {

namespace {

void Compile(GLuint program, GLenum kind, std::initializer_list<const char*> sources) {
    const GLuint shader = glCreateShader(kind);
    // Without a list of lengths, each source has to end in a zero.
    glShaderSource(shader, static_cast<GLsizei>(sources.size()), sources.begin(), nullptr);
    glCompileShader(shader);
    GLint good = 0;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &good);
    if (!good) {
        std::string text(4096, '\0');
        GLsizei length = 0;
        glGetShaderInfoLog(shader, static_cast<GLsizei>(text.size()), &length, text.data());
        // The program has an owner in MakeProgram that frees it during a throw, but the shader has
        // none and is deleted by hand.
        glDeleteShader(shader);
        throw std::runtime_error("A shader does not compile: " + text.substr(0, static_cast<size_t>(length)));
    }
    glAttachShader(program, shader);
    glDeleteShader(shader);  // once the program lets go of it
}

}  // namespace

bool HasExtension(std::string_view name) {
    GLint count = 0;
    glGetIntegerv(GL_NUM_EXTENSIONS, &count);
    // A core profile no longer offers the names as one string, so they are asked for one by one.
    for (GLuint i = 0; i < static_cast<GLuint>(count); ++i)
        if (name == reinterpret_cast<const char*>(glGetStringi(GL_EXTENSIONS, i))) return true;
    return false;
}

ShaderProgram MakeProgram(std::initializer_list<const char*> vertexSources,
                          std::initializer_list<const char*> fragmentSources) {
    ShaderProgram program(glCreateProgram());
    Compile(program, GL_VERTEX_SHADER, vertexSources);
    Compile(program, GL_FRAGMENT_SHADER, fragmentSources);
    glLinkProgram(program);
    GLint good = 0;
    glGetProgramiv(program, GL_LINK_STATUS, &good);
    if (!good) throw std::runtime_error("The shaders do not fit together");
    return program;
}

}  // namespace engine
