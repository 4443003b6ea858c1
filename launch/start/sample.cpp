// `sample` beside the programs is a link to the folder of the sample book, in the build as where it is installed.

#include "launch/start/sample.h"

#include "launch/start/program.h"
#include "platform/file.h"
#include "platform/filesharing.h"
#include "platform/module.h"
#include "platform/place.h"
#include "platform/separators.h"
#include "util/config.h"
#include "util/startupbook.h"

std::string sampleForNewReader(HMODULE program)
{
    STATUS status = 0;
    InitConfig(&status, program, nullptr, program, nullptr, readerProgram.iniName);
    if (!StartupBook().empty())
        return "";

    const std::string from = WithoutFileName(GetModuleFileName(program)) + "sample\\";
    // A folder of its own: the next start asks for a book there.
    const std::string own = SHGetFolderPath(CSIDL_LOCAL_APPDATA) + "\\Vellumia", to = own + "\\sample\\";
    const std::string book = to + "planets.vlk", last = LastBookPlace();
    const auto isThere = [](const std::string& path) { return GetFileAttributes(path) != INVALID_FILE_ATTRIBUTES; };
    if (isThere(book))
        // The second click of a double click brings up what the first one opens.
        return last.empty() || (last == RealPlaceOf(book) && IsInUse(book)) ? book : "";
    // Who has deleted it wants a fresh one. Who reads other books, and never had it, wants those.
    if (!last.empty() && !isThere(to))
        return "";
    CreateDirectory(own);
    CreateDirectory(to);
    // The book comes last: once it is there, so are its clips.
    for (const char* clip : {"flight.avi", "years.wav"})
        CopyFile(from + clip, to + clip, false);
    return CopyFile(from + "planets.vlk", book, true) || isThere(book) ? book : "";
}
