// Walks from the version that wrote a book to the newest, until a program starts.

#include "launch/loader/inner/products.h"

#include "common/guards.h"
#include "launch/loader/inner/places.h"
#include "launch/loader/inner/texts.h"
#include "launch/start/arguments.h"
#include "platform/control.h"
#include "platform/file.h"
#include "platform/process.h"
#include "platform/settings.h"
#include "util/config.h"

#include <algorithm>
#include <cassert>

namespace loader {
namespace {

// Tries the programs of a book's version and of later ones until one starts or the user stops it.
// startProgramFor goes through the table from the book's own entry; Walk tries one or two settings
// keys of a product, programOf turns a key into a path, and start runs it. StartResult tells how a
// start went, and KeyResult turns that into whether the walk goes on. The order of these values
// counts, as start compares them with "<".
enum class Generation {
    Converted,   // later versions convert its books for good
    Plain,       // its settings lie in the system's folder
    Registered,  // the registry knows its folder; it takes long command lines in atoms
    Current,
};

// A product whose second program is a reader must name a second key, since reader mode tries that
// one first.
struct Product {
    uint16_t version;
    Generation generation;
    const char* key;                  // of the setting that names its program
    const char* secondKey = nullptr;  // of another program
    bool secondIsReader = true;
};

// The walk goes by place in this table, not by number: 0x1C42 is the largest number and still
// comes first. A new version belongs at its place in the sequence.
constexpr Product products[] = {
    {0x1C42, Generation::Converted, "VL15", nullptr, false}, {0x200, Generation::Converted, "VL30", nullptr, false},
    {0x300, Generation::Converted, "MVL30", nullptr, false}, {0x400, Generation::Plain, "MVL40", "VL40", false},
    {0x410, Generation::Plain, "VL50", "VL50RUN"},           {0x500, Generation::Registered, "VL60", "VL60RUN"},
    {0x700, Generation::Registered, "VL70", "VL70RUN"},      {0x800, Generation::Registered, "VL80", "VL80RUN"},
    {0x850, Generation::Registered, "VL85", "VL85RUN"},      {0x890, Generation::Registered, "VL89", "VL89RUN"},
    {0x900, Generation::Current, "VL90", "VL90RUN"},
};

enum class StartResult { Started, NotFound, NoMemory, Failed };
// GoOn leads to the next key or product; Stop ends the walk without trying more.
enum class KeyResult { Started, GoOn, Stop };

StartResult resultOf(uint32_t answer)
{
    constexpr uint32_t lastError = 32;
    if (answer == ERROR_FILE_NOT_FOUND || answer == ERROR_PATH_NOT_FOUND)
        return StartResult::NotFound;
    if (answer == ERROR_NOT_ENOUGH_MEMORY)
        return StartResult::NoMemory;
    // WinExec and ShellExecute report success by a value above 32: 33 is a start, 5 a failure.
    // Codes 2, 3 and 8 were sorted out above.
    return answer > lastError ? StartResult::Started : StartResult::Failed;
}

// The quotes keep a path with blanks from naming another program.
StartResult StartWithWinExec(const std::string& path, int show, const std::string& arguments)
{
    // A quote inside the path would end the quoted name early. NotFound lets the walk treat it
    // like a program that isn't there.
    if (path.find('"') != path.npos)
        return StartResult::NotFound;
    return resultOf(WinExec('"' + path + "\" " + arguments, uint32_t(show)));
}

StartResult StartWithShellExecute(const std::string& path, int show, const std::string& arguments)
{
    constexpr uint32_t declined = 1223;
    const std::string folder = GetCurrentDirectory();
    if (folder.empty())
        return GetLastError() == ERROR_NOT_ENOUGH_MEMORY ? StartResult::NoMemory : StartResult::Failed;
    const uint32_t answer = ShellExecute(0, "open", path, arguments, folder, uint32_t(show));
    // A start that was declined counts as started, so that no error box follows and no other
    // program is tried.
    return answer == ERROR_ACCESS_DENIED && GetLastError() == declined ? StartResult::Started : resultOf(answer);
}

StartResult start(const std::string& path, Generation generation, const Launch& launch)
{
    constexpr size_t tooLong = 110;
    const bool isCurrent = generation == Generation::Current;
    const auto startWith = isCurrent ? StartWithShellExecute : StartWithWinExec;
    // Counts the blank between path and arguments for WinExec. With a path of 40 and a line of 68
    // characters the sum is 109 and the line goes as it is; with 69 it is 110, and the line is
    // packed into atoms.
    const size_t length = path.size() + (isCurrent ? 0 : 1) + launch.commandLine.size();
    // Generations before Registered get the plain line at any length, as they don't know atoms.
    if (generation < Generation::Registered || length < tooLong)
        return startWith(path, launch.show, launch.commandLine);

    const std::optional<std::string> tokens = PackArgsIntoAtoms(launch.commandLine);
    if (!tokens)
        return StartResult::NoMemory;
    const StartResult result = startWith(path, launch.show, *tokens);
    // No program will take these atoms when none was started, and the next attempt packs its own.
    if (result != StartResult::Started)
        DeleteArgAtoms(*tokens);
    return result;
}

// A bare name is one of that version's folder, never of the folder that the book happens to be in.
std::string currentProgram(HMODULE instance, const char* key)
{
    const std::string folder = FindCurrentVersionFolder(instance);
    if (folder.empty())
        return {};
    STATUS status = 0;
    // setting reads from the configuration that is opened here, so this has to come first.
    InitConfig(&status, 0, folder.c_str(), instance, nullptr, nullptr);
    // Closes the configuration on the way out, after the path was copied into a string.
    const AtExit shutdown(ShutdownConfig);
    const std::string path = setting(loadSection, key);
    return !path.empty() && isBareName(path) ? joinPath(folder, path) : path;
}

// Empty: there is none.
std::string programOf(HMODULE instance, const Product& product, const char* key)
{
    if (product.generation == Generation::Current)
        return currentProgram(instance, key);
    const std::string ini = product.generation == Generation::Registered
        ? FindLoadIni(instance, appPathsKey(std::string(product.key) + ".EXE"))
        : loadIniName;
    return GetPrivateProfileString(loadSection, key, "", ini.c_str());
}

// Holds references to the launch and to the book's own product, so both must outlive it. One
// object serves the whole walk, as it remembers the user's consent to converting.
class Walk {
public:
    Walk(const Launch& launch, const Product& own) : launch_(launch), own_(own) {}

    KeyResult tryProduct(const Product& product)
    {
        // Products without a reader are passed over in reader mode: 0x400 has a second program,
        // but it isn't one.
        if (launch_.readerMode && !product.secondIsReader)
            return KeyResult::GoOn;
        const char *first = product.key, *second = product.secondKey;
        if (launch_.readerMode)
            std::swap(first, second);
        const KeyResult result = TryProductKey(product, first);
        // The second program gets its turn only if the first gave no decision; a start or a stop
        // is final.
        return result == KeyResult::GoOn && second ? TryProductKey(product, second) : result;
    }

private:
    KeyResult TryProductKey(const Product& product, const char* key)
    {
        const std::string path = programOf(launch_.instance, product, key);
        if (path.empty())
            return KeyResult::GoOn;
        // Asks only about a file that exists, so nobody consents to a program that isn't there.
        // Comparing addresses works because both products are entries of the same table.
        if (launch_.readerMode && &product != &own_ && isFile(path) && !agrees(Text::OpenWithLater))
            return KeyResult::Stop;
        switch (start(path, product.generation, launch_)) {
        case StartResult::Started:
            return KeyResult::Started;
        case StartResult::NotFound:
            if (product.generation != Generation::Converted)
                return KeyResult::GoOn;
            // Once given, the consent holds for the rest of the walk: if the programs of 0x200 and
            // 0x300 are both missing, the question comes once. A no ends the walk.
            mayConvert_ = mayConvert_ || agrees(Text::Convert);
            return mayConvert_ ? KeyResult::GoOn : KeyResult::Stop;
        case StartResult::NoMemory:
            return report(Text::NoMemoryBefore, path, Text::NoMemoryAfter);
        default:
            return report(Text::BadFileBefore, path, Text::BadFileAfter);
        }
    }

    bool agrees(Text question) const
    {
        return showBox(launch_.instance, textOf(launch_.instance, question), MB_YESNO | MB_ICONQUESTION) == IDYES;
    }

    KeyResult report(Text before, const std::string& path, Text after) const
    {
        showBox(launch_.instance, textOf(launch_.instance, before) + path + textOf(launch_.instance, after));
        // A program that is there but can't run ends the walk; a later version isn't tried in its
        // place.
        return KeyResult::Stop;
    }

    const Launch& launch_;
    const Product& own_;
    bool mayConvert_ = false;
};

}

bool isKnownVersion(uint16_t version) { return std::ranges::count(products, version, &Product::version) != 0; }

bool startProgramFor(uint16_t version, const Launch& launch)
{
    // For an unknown version the search would end behind the table, and own would point at no
    // product. Callers have to check with isKnownVersion.
    assert(isKnownVersion(version));
    const Product* const own = std::ranges::find(products, version, &Product::version);
    Walk walk(launch, *own);
    // Begins with the book's own version and never goes back: for 0x850 these are VL85, VL89 and
    // VL90.
    for (const Product& product : std::span(own, std::end(products)))
        if (const KeyResult result = walk.tryProduct(product); result != KeyResult::GoOn)
            return result == KeyResult::Started;
    // Reached only when every product said GoOn; after a Stop the user has already seen a box.
    showBox(launch.instance, textOf(launch.instance, Text::NoProgram));
    return false;
}

}
