// How the program's heap behaves. A city of 100,000 cars makes and forgets gigabytes while it is built. In large pages that
// takes a quarter less time, since each page costs a call into the system when it is first touched.
extern "C" {

// jemalloc reads this before main. What was freed goes back to the system after ten seconds, also while nobody allocates. Few
// arenas, since each takes some large pages: a small city would need twice the memory.
extern const char* malloc_conf;
const char* malloc_conf = "thp:always,background_thread:true,narenas:2";
}
