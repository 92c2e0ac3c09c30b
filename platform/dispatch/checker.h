#pragma once
// What the thread checker may see. The dispatch layer's own locks and batons order everything by accident and would hide
// every race, so they are kept from it, and only the promises that the layer makes to its callers are declared.
#if defined(__has_feature)
#if __has_feature(thread_sanitizer)
#define DULM_THREAD_CHECKER 1
#endif
#elif defined(__SANITIZE_THREAD__)
#define DULM_THREAD_CHECKER 1
#endif

#ifdef DULM_THREAD_CHECKER
extern "C" {
void __tsan_acquire(void*);
void __tsan_release(void*);
void AnnotateIgnoreSyncBegin(const char*, int);
void AnnotateIgnoreSyncEnd(const char*, int);
void AnnotateIgnoreReadsBegin(const char*, int);
void AnnotateIgnoreReadsEnd(const char*, int);
void AnnotateIgnoreWritesBegin(const char*, int);
void AnnotateIgnoreWritesEnd(const char*, int);
}
#endif

namespace dulm {

#ifdef DULM_THREAD_CHECKER
struct Unseen {
    Unseen() {
        AnnotateIgnoreSyncBegin("", 0);
        AnnotateIgnoreReadsBegin("", 0);
        AnnotateIgnoreWritesBegin("", 0);
    }
    ~Unseen() {
        AnnotateIgnoreWritesEnd("", 0);
        AnnotateIgnoreReadsEnd("", 0);
        AnnotateIgnoreSyncEnd("", 0);
    }
};
inline void publishes(const void* p) { __tsan_release(const_cast<void*>(p)); }
inline void observes(const void* p) { __tsan_acquire(const_cast<void*>(p)); }
#else
struct Unseen {
    Unseen() {}
    ~Unseen() {}
};
inline void publishes(const void*) {}
inline void observes(const void*) {}
#endif

}  // namespace dulm
