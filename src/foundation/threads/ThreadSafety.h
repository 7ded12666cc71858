// Names for clang's check of locks. A member says which lock guards it, a function which locks it needs or takes; a
// wrong access does not compile there. Other compilers see nothing.
#pragma once

#ifdef __clang__
#define ZELL_THREAD_SAFETY(attribute) __attribute__((attribute))
#else
#define ZELL_THREAD_SAFETY(attribute)
#endif

#define ZELL_GUARDED_BY(mutex) ZELL_THREAD_SAFETY(guarded_by(mutex))
#define ZELL_POINTEE_GUARDED_BY(mutex) ZELL_THREAD_SAFETY(pt_guarded_by(mutex))
#define ZELL_ACQUIRED_BEFORE(...) ZELL_THREAD_SAFETY(acquired_before(__VA_ARGS__))
#define ZELL_REQUIRES(...) ZELL_THREAD_SAFETY(requires_capability(__VA_ARGS__))  // the caller holds it
#define ZELL_EXCLUDES(...) ZELL_THREAD_SAFETY(locks_excluded(__VA_ARGS__))       // the caller must not hold it
#define ZELL_ACQUIRE(...) ZELL_THREAD_SAFETY(acquire_capability(__VA_ARGS__))
#define ZELL_TRY_ACQUIRE(...) ZELL_THREAD_SAFETY(try_acquire_capability(__VA_ARGS__))
#define ZELL_RELEASE(...) ZELL_THREAD_SAFETY(release_capability(__VA_ARGS__))
#define ZELL_CAPABILITY(name) ZELL_THREAD_SAFETY(capability(name))
#define ZELL_SCOPED_CAPABILITY ZELL_THREAD_SAFETY(scoped_lockable)
#define ZELL_UNCHECKED ZELL_THREAD_SAFETY(no_thread_safety_analysis)  // say beside it why
