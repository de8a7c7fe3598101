// How the program's heap behaves. A city of 100,000 cars makes and forgets gigabytes while it is built. In large pages that
// takes a fifth less time, since each page costs the system a call when it is first touched.
extern "C" {

// jemalloc reads this before main. What was freed goes back to the system after some seconds, also while nobody allocates.
extern const char* malloc_conf;
const char* malloc_conf = "thp:always,background_thread:true";
}
