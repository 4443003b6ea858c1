// Free memory inside the address region, told to the address sanitizer: it sees
// one mapping there and would miss a use after the release.
#pragma once

#include <cstddef>

#if defined(__SANITIZE_ADDRESS__)
#define VELLUMIA_ASAN 1
#elif defined(__has_feature)
#if __has_feature(address_sanitizer)
#define VELLUMIA_ASAN 1
#endif
#endif

#ifdef VELLUMIA_ASAN
#include <sanitizer/asan_interface.h>
#endif

namespace platform {

inline void poison([[maybe_unused]] const void* start, [[maybe_unused]] size_t bytes)
{
#ifdef VELLUMIA_ASAN
    ASAN_POISON_MEMORY_REGION(start, bytes);
#endif
}

inline void unpoison([[maybe_unused]] const void* start, [[maybe_unused]] size_t bytes)
{
#ifdef VELLUMIA_ASAN
    ASAN_UNPOISON_MEMORY_REGION(start, bytes);
#endif
}

}
