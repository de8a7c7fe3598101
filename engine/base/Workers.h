#pragma once

#include <memory>
#include <type_traits>

namespace engine {

// A fork-join thread pool with work stealing, for the parallel loops of systems. Its threads spin while work keeps coming, as
// it does within a frame, and sleep between frames. The calling thread works too, so a count of 1 means no further threads.
class Workers {
public:
    static Workers& Shared();

    explicit Workers(int count);
    ~Workers();

    int Count() const { return count_; }
    void SetCount(int count);  // not from inside work

    // Calls work(part) for 0 .. parts-1 on all threads, and returns when all are done. The parts run in any order; a result may
    // depend on their number, but not on that of the threads. A nested call runs serially on its own thread. Every part runs
    // even if one throws; then the exception of the lowest such part reaches the caller.
    template <typename F>
    void Run(int parts, F&& work) {
        using Work = std::remove_reference_t<F>;
        RunParts(
            parts, [](const void* of, int part) { (*static_cast<Work*>(const_cast<void*>(of)))(part); }, &work);
    }

    // The index of the calling thread, below Count(); 0 for a thread that is not a worker.
    static int ThisThread();

    // The world calls this as a frame begins. It wakes the threads early if the last frame had work for them.
    void Wake();

private:
    using Call = void (*)(const void* work, int part);
    void RunParts(int parts, Call call, const void* work);

    struct Inside;
    std::unique_ptr<Inside> inside_;
    int count_ = 1;
};

}  // namespace engine
