// Writes an analysis, line by line.

#include "capture/inner/writer.h"

#include "capture/inner/analysis.h"
#include "capture/inner/texts.h"
#include "platform/file.h"
#include "platform/text.h"

namespace capture {

// Writes the analysis as lines of XML straight to its file. The constructor first compares full
// paths, regardless of case, and refuses a target that is also a source, because CREATE_ALWAYS
// would empty it. Element texts pass through wellFormed, while names are written as they are. A
// file that can't be opened and a write that fails or falls short both throw, with the path in the
// message.
AnalysisWriter::AnalysisWriter(std::string path, std::initializer_list<std::string> sources) : path_(std::move(path))
{
    const std::string target = GetFullPathName(path_);
    if (std::ranges::any_of(sources, [&](const std::string& source) {
            return !source.empty() && lstrcmpi(GetFullPathName(source), target) == 0;
        }))
        fail();
    file_ = CreateFile(path_, GENERIC_WRITE, FILE_SHARE_READ, CREATE_ALWAYS);
    if (file_ == INVALID_HANDLE_VALUE)
        fail();
}

// A constructor that throws never gets here, so the handle is a valid one.
AnalysisWriter::~AnalysisWriter() { CloseHandle(file_); }

void AnalysisWriter::element(const std::string& name, std::string_view text)
{
    rawLine("<" + name + ">" + wellFormed(text) + "</" + name + ">");
}

void AnalysisWriter::WriteProperty(std::string_view name, std::string_view value)
{
    open("Property");
    element("PropertyName", name);
    element("PropertyValue", value);
    close("Property");
}

void AnalysisWriter::rawLine(std::string_view text)
{
    std::string line;
    for (const char c : text) {
        // A lone LF becomes CR LF, and one that already follows a CR stays.
        if (c == '\n' && !line.ends_with('\r'))
            line += '\r';
        line += c;
    }
    line += "\r\n";
    if (uint32_t done = 0; !WriteFile(file_, line.data(), uint32_t(line.size()), &done) || done != line.size())
        fail();
}

void AnalysisWriter::fail() const
{
    throw WorkerFailure{"Error: Unable to write analysis file " + utf8OfSystemText(path_)};
}

}
