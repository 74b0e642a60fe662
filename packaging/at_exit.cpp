// Nothing static in liborvane.so is destroyed when the process exits: our threads run until the
// end, and applications release phones in destructors of their own globals, which come later than
// ours.
extern "C" __attribute__((visibility("hidden"))) int __cxa_atexit(void (*)(void*), void*, void*) {
    return 0;
}
