/*
 * Owns a target to draw into, with colour and perhaps depth, and copies it elsewhere. Reset builds
 * it for a format, CopyTo copies the colours, and BindDepthCopy makes the depth readable as a
 * texture. The helper targets of the last two are made at first use and dropped when Reset builds
 * anew, so they fit the current size.
 */
#include "engine/window/drawing/FrameBuffer.h"

namespace engine {

namespace {

// To the bound target.
Renderbuffer Attach(GLenum attachment, GLenum format, Int2 size, int samples) {
    Renderbuffer buffer = Make<Renderbuffer>(glGenRenderbuffers);
    glBindRenderbuffer(GL_RENDERBUFFER, buffer);
    // Zero samples asks for a plain store, which is not multisampled.
    glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples > 1 ? samples : 0, format, size.x, size.y);
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, attachment, GL_RENDERBUFFER, buffer);
    return buffer;
}

DrawTarget BoundTarget() {
    DrawTarget target = Make<DrawTarget>(glGenFramebuffers);
    glBindFramebuffer(GL_FRAMEBUFFER, target);
    return target;
}

void Blit(GLuint from, Int2 fromSize, GLuint to, Int2 toSize, bool upsideDown) {
    glBindFramebuffer(GL_READ_FRAMEBUFFER, from);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, to);
    // Swapping bottom and top of the destination flips the picture: for a height of 720 it is
    // written from 720 down to 0. Equal sizes need no blending between pixels.
    glBlitFramebuffer(0, 0, fromSize.x, fromSize.y, 0, upsideDown ? toSize.y : 0, toSize.x, upsideDown ? 0 : toSize.y,
                      GL_COLOR_BUFFER_BIT, fromSize == toSize ? GL_NEAREST : GL_LINEAR);
}

}  // namespace

FrameBuffer FrameBuffer::OfWindow(Int2 size) {
    FrameBuffer window;
    window.format_.Size = size;
    return window;
}

void FrameBuffer::Reset(const Format& format) {
    if (target_ && format == format_) return;  // the window's pixels are not its own
    *this = FrameBuffer();
    // Keeps the samples that were asked for, not the limited number. If 16 are wanted and the card
    // has 8, asking for 16 again still matches and rebuilds nothing.
    format_ = format;
    GLint most = 1;
    glGetIntegerv(GL_MAX_SAMPLES, &most);
    const int samples = std::min(format.Samples, static_cast<int>(most));
    target_ = BoundTarget();
    color_ = Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, format.Size, samples);
    if (format.HasDepth) depth_ = Attach(GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT32F, format.Size, samples);
}

void FrameBuffer::Bind() const {
    glBindFramebuffer(GL_FRAMEBUFFER, target_);
    glViewport(0, 0, Size().x, Size().y);
}

void FrameBuffer::CopyTo(GLuint target, Int2 size, bool upsideDown) {
    // A blit that resolves can do nothing else.
    if (format_.Samples <= 1 || (size == Size() && !upsideDown)) return Blit(target_, Size(), target, size, upsideDown);
    if (!resolved_) {
        resolved_ = BoundTarget();
        resolvedColor_ = Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, Size(), 1);
    }
    // Two steps: 1280x720 with 4 samples shown at 1920x1080 is first resolved at 1280x720 and then
    // stretched.
    Blit(target_, Size(), resolved_, Size(), /*upsideDown=*/false);
    Blit(resolved_, Size(), target, size, upsideDown);
}

void FrameBuffer::BindDepthCopy() {
    if (!depthCopy_) {
        depthCopy_ = Make<GraphicsTexture>(glGenTextures);
        glBindTexture(GL_TEXTURE_2D, depthCopy_);
        // The same format as the depth buffer in Reset, since a depth blit needs both sides to
        // match.
        glTexImage2D(GL_TEXTURE_2D, 0, GL_DEPTH_COMPONENT32F, Size().x, Size().y, 0, GL_DEPTH_COMPONENT, GL_FLOAT, nullptr);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        depthTarget_ = BoundTarget();
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, depthCopy_, 0);
        // The target has no colour, and in OpenGL 3.3 it would be incomplete if it still named a
        // colour buffer to draw into or read from.
        glDrawBuffer(GL_NONE);
        glReadBuffer(GL_NONE);
    }
    glBindFramebuffer(GL_READ_FRAMEBUFFER, target_);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, depthTarget_);
    glBlitFramebuffer(0, 0, Size().x, Size().y, 0, 0, Size().x, Size().y, GL_DEPTH_BUFFER_BIT, GL_NEAREST);
    glBindTexture(GL_TEXTURE_2D, depthCopy_);
    // The blit has changed both bindings, so the frame's own target is put back.
    Bind();
}

}  // namespace engine
