// When all thread-local variables of a program begin as zero, mold 1.10 may place them in the gap between two segments, and
// the program then cannot be loaded. One that begins otherwise keeps them inside a segment.
namespace engine {

[[gnu::used]] thread_local int threadDataAnchor = 1;

}  // namespace engine
