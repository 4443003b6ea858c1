// Any bytes may stand where a book keeps the text of a script, and any text comes
// back as it was.

#include "compiler/inner/source.h"

#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const auto comesBack = [](const std::string& text, bool marked) {
        const auto stream = compiler::CompressScript(text, marked);
        if (!stream)
            return;
        const auto script = compiler::ExpandScript(*stream);
        if (!script || script->text != text || script->marked != marked)
            std::abort();
    };
    if (const auto script = compiler::ExpandScript({data, size}))
        comesBack(script->text, script->marked);
    const std::string text(reinterpret_cast<const char*>(data), size);
    comesBack(text.c_str(), size % 2);
    return 0;
}
