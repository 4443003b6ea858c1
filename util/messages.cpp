// Finds message texts in the tables of this library and the language library.
// The 64 texts that were used last are kept.

#include "util/messages.h"

#include "platform/module.h"
#include "util/inner/module.h"
#include "util/language.h"
#include "util/late.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <new>

namespace util {
namespace {

constexpr int messageTable = 213;  // type of the resource

class TextCache {
public:
    const std::string* find(uint32_t key)
    {
        for (size_t i = used_; i-- > 0;) {
            if (keys_[i] == key) {
                stamps_[i] = ++stamp_;
                return &texts_[i];
            }
        }
        return nullptr;
    }

    // Null when memory doesn't suffice even without the other texts.
    const std::string* add(uint32_t key, std::string_view text)
    {
        std::string copy;
        while (copy.size() != text.size()) {
            try {
                copy = text;
            } catch (const std::bad_alloc&) {
                if (!evict())
                    return nullptr;
            }
        }
        if (used_ == std::size(keys_))
            evict();
        keys_[used_] = key;
        stamps_[used_] = ++stamp_;
        texts_[used_] = std::move(copy);
        return &texts_[used_++];
    }

private:
    // The one that was used longest ago. The last one takes its place.
    bool evict()
    {
        if (used_ == 0)
            return false;
        const size_t oldest = std::min_element(stamps_, stamps_ + used_) - stamps_;
        used_--;
        keys_[oldest] = keys_[used_];
        stamps_[oldest] = stamps_[used_];
        texts_[oldest] = std::move(texts_[used_]);
        std::string().swap(texts_[used_]);
        return true;
    }

    size_t used_ = 0;
    uint64_t stamp_ = 0;
    uint32_t keys_[64];
    uint64_t stamps_[64];
    std::string texts_[64];
};

const std::string* findText(uint16_t table, uint16_t id)
{
    static TextCache cache;
    const uint32_t key = uint32_t(table) << 16 | id;
    if (const std::string* text = cache.find(key))
        return text;
    const bool ofLanguage = table == 1 || (table >= 3 && table <= 8);
    const HMODULE module = ofLanguage ? GetRuntimeLocalizedDLL() : ownModule();
    const HRSRC resource = module ? FindResource(module, table, messageTable) : 0;
    const auto text = FindText(LockResource(LoadResource(module, resource)), SizeofResource(module, resource), id);
    return text ? cache.add(key, text->substr(0, text->find('\0'))) : nullptr;
}

}

}

int LoadResStr(int number, char* buffer, int size)
{
    const int thousand = number / 1000;
    switch (thousand) {
    case 0:
        return GetStrMgrString(6, uint16_t(number), buffer, size);
    case 1:
    case 3:
    case 4:
    case 5:
    case 7:
    case 8:
    case 9:
        return GetStrMgrString(uint16_t(thousand), uint16_t(number), buffer, size);
    case 10:
    case 11:
    case 12:
        return vlkMMErrorString(number, buffer, size) == 0;
    case 13:
    case 14:
    case 15:
        return vlkMMErrorString(number - 3000, buffer, size) == 0;
    default:
        return 0;
    }
}

int GetStrMgrString(uint16_t table, uint16_t id, char* buffer, uint32_t size)
{
    const std::string* const text = size ? util::findText(table, id) : nullptr;
    if (!text)
        return 0;
    const size_t length = std::min<size_t>(text->size(), size - 1);
    std::memcpy(buffer, text->data(), length);
    buffer[length] = 0;
    return 1;
}

std::string messageText(int number)
{
    char buffer[1024];
    return LoadResStr(number, buffer, sizeof buffer) ? buffer : "";
}
