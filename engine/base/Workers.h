#pragma once

#include <memory>
#include <type_traits>

namespace engine {

// The threads that share the loops of systems. They stay awake while work keeps coming, as it does within a frame, and
// sleep between frames. The caller works along, so a count of 1 means no further threads.
class Workers {
public:
    static Workers& Shared();

    explicit Workers(int count);
    ~Workers();

    int Count() const { return count_; }
    void SetCount(int count);  // not from inside work

    // Calls work(part) for 0 .. parts-1 on all threads, and is finished when it returns. The parts may run in any order,
    // so their number, unlike that of the threads, may decide what they compute. Work inside work runs on its own
    // thread. Every part runs even if one throws; then the exception of the first such part reaches the caller.
    template <typename F>
    void Run(int parts, F&& work) {
        using Work = std::remove_reference_t<F>;
        RunParts(
            parts, [](const void* of, int part) { (*static_cast<Work*>(const_cast<void*>(of)))(part); }, &work);
    }

    // Which of the threads this is, below Count(); 0 for all that are none of them.
    static int ThisThread();

    // Called as a frame begins: gets up early if the last frame had work for the threads.
    void Wake();

private:
    using Call = void (*)(const void* work, int part);
    void RunParts(int parts, Call call, const void* work);

    struct Inside;
    std::unique_ptr<Inside> inside_;
    int count_ = 1;
};

}  // namespace engine
