// Small services: lists of pointers, heaps with 16-bit places, temporary files,
// paths shortened for display, and locks between scripts.
#pragma once

#include "common/types.h"
#include "util/resultblocks.h"

#include <cstddef>
#include <vector>

constexpr uint8_t GHEAP_ZEROED = 0x40;

#pragma GCC visibility push(default)

// A list of pointers, 65535 at most.
class cVector {
public:
    explicit cVector(uint16_t capacity);
    virtual ~cVector();
    cVector(const cVector&) = delete;
    cVector& operator=(const cVector&) = delete;

    void* Get(uint16_t index) const;       // null behind the end
    void Set(uint16_t index, void* item);  // nothing behind the end
    int Add(void* item);                   // 0: no memory, nothing has changed
    uint16_t Count() const { return uint16_t(items_.size()); }

protected:
    // Takes an item out; those behind it move up.
    void compress(uint16_t index);

private:
    std::vector<void*> items_;
};

// A heap of 64 KB at most, 64 KB aligned. Its blocks are named by their place
// after its base; places are even, blocks begin at multiples of 8, and the lowest
// gap that is wide enough is taken. 0 is no block.
void* gheapCreate(uint16_t, uint16_t initialSize, uint16_t);
int gheapDelete(void* base);
uint16_t gheapAlloc(void* base, uint8_t flags, uint16_t size);
int gheapFree(void* base, uint16_t block);
uint16_t gheapSize(void* base, uint16_t block);
// Answers the new place; 0 leaves the block as it was.
uint16_t gheapReAlloc(void* base, uint16_t block, uint16_t size, uint8_t flags);

// Makes an empty file and answers its name.
int GetTemporaryFileName(const char* prefix, char* buffer, uint32_t size);
uint32_t GetSystemDirectoryOld(char* buffer, uint32_t size);
// Looks beside the base path, then along the system's places. The buffer holds
// at least 260 characters.
int FileInWinPath(const char* name, const char* basePath, char* buffer);

// For scripts: a text, or a negative code of util/paths.h in 16 bits.
OSSTRING32 GetEllipsisByCharCount32(int limit, const char* path, int keepFileName, int wholeFolders);
OSSTRING32 GetEllipsisByFont32(const char* face, int points, int bold, int italic, const char* path, int widthTwips,
                               int keepFileName, int wholeFolders);

// Named locks between the scripts of all processes.
int CreateMutex32(const char* name);
int ReleaseMutex32(const char* name);
int WaitForSingleObject32(const char* name, uint32_t milliseconds);

#pragma GCC visibility pop

inline void* gheapPointer(void* base, uint16_t block) { return block ? static_cast<char*>(base) + block : nullptr; }
