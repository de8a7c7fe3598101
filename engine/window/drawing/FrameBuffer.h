#pragma once

#include "engine/base/Maths.h"
#include "engine/window/Graphics.h"

namespace engine {

// Pixels on the card to draw into.
class FrameBuffer {
public:
    struct Format {
        Int2 Size{0, 0};
        int Samples = 1;
        bool HasDepth = false;
        friend bool operator==(const Format&, const Format&) = default;
    };

    static FrameBuffer OfWindow(Int2 size);  // its pixels are the window's own
    void Reset(const Format& format);        // keeps what it has when that is the format
    Int2 Size() const { return format_.Size; }
    void Bind() const;  // for drawing and reading, with the viewport

    // Both resolve the samples. A copy of another size is scaled; `target` 0 is the window.
    void CopyTo(GLuint target, Int2 size, bool upsideDown = false);
    void CopyTo(const FrameBuffer& other) { CopyTo(other.target_, other.Size()); }
    // Binds the depth as it is now to the active texture unit. This stays the target.
    void BindDepthCopy();

private:
    Format format_;
    DrawTarget target_, resolved_, depthTarget_;
    GraphicsTexture depthCopy_;
    Renderbuffer color_, depth_, resolvedColor_;
};

}  // namespace engine
