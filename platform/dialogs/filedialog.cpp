// The dialogs for opening and saving a file: what the user may choose there, and how the caller gets it.

#include "platform/file.h"
#include "platform/inner/callerspane.h"
#include "platform/inner/commondialog.h"
#include "platform/inner/filechooser.h"
#include "platform/inner/filenames.h"
#include "platform/inner/path.h"
#include "platform/inner/thread.h"
#include "platform/inner/wide.h"
#include "platform/module.h"
#include "platform/process.h"
#include "platform/separators.h"

#include <QDialogButtonBox>
#include <QGridLayout>
#include <QLineEdit>
#include <QMimeDatabase>
#include <QPushButton>
#include <QStandardPaths>

namespace platform {
namespace {

// Runs one file dialog from a caller's OPENFILENAME and writes the result back into it. The public
// functions lead to chooseFile, which checks the request and builds a FileDialog on the UI thread.
// Its constructor turns the filter into types, adds the pane that carries the caller's hook, and
// sets up the chooser. What the user accepts goes through take, which resolves names and adds
// extensions, mayTake, which refuses or asks, and answer, which fills the request. The request is
// shared state throughout: tell updates it before a notice reaches the hook, so its buffers must
// outlive the dialog.
enum class Purpose { Open, Save };

struct Type {
    QString shown;  // "Books (*.vlk *.sbk)"
    // Holds no blanks, and "*.*" has become "*". An entry without a usable pattern gets "*", so
    // the list has at least one element.
    QStringList patterns;
    QString extension;  // ".vlk"; "" of "*.*"
};

// The filter is a run of pairs, name and patterns, each with its NUL, and an empty string at the
// end. "Books\0*.vlk;*.sbk\0\0" gives one type, shown as "Books (*.vlk *.sbk)" with the extension
// ".vlk". A null filter gives no types.
std::vector<Type> typesOf(const char* filter)
{
    std::vector<Type> types;
    for (const char* name = filter; name && *name;) {
        const std::string patterns = name + std::string_view(name).size() + 1;
        // A name without patterns means that the closing NUL has been reached. Stepping on from
        // here would read behind the filter.
        if (patterns.empty())
            break;
        const QString shown = qtText(name);
        // Here a name need not have a dot. Behind a blank Qt would see another pattern.
        QStringList all = qtText(patterns.c_str()).replace("*.*", "*").remove(' ').split(';', Qt::SkipEmptyParts);
        if (all.isEmpty())
            all += "*";
        // Just the first pattern counts, and it must be plain: "*.vlk" gives ".vlk", while "*",
        // "*.v*" and "*.vl?" give no extension that could be added to a name.
        const bool isExtension = all[0].startsWith("*.") && all[0].indexOf('*', 1) < 0 && !all[0].contains('?');
        // Qt takes the patterns from the brackets, so any that the caller wrote there are replaced
        // by the real ones. Without a bracket lastIndexOf gives -1, and left(-1) keeps the whole
        // name.
        types.push_back({shown.left(shown.lastIndexOf('(')).trimmed() + " (" + all.join(' ') + ')', all,
                         isExtension ? all[0].mid(1) : ""});
        name += std::string_view(name).size() + 1 + patterns.size() + 1;
    }
    return types;
}

// Paths are found whatever their letter case. The user may also type or paste what titles, boxes and scripts tell:
// drive paths, and marks in place of letters.
QString meantBy(const QString& path)
{
    const QFileInfo typed(path);
    QString name = typed.fileName().trimmed();
    QDir folder = typed.dir();
    if (name.contains('\\')) {
        const bool hasDrive = name.size() > 2 && name[1] == ':';
        if (hasDrive)
            folder.setPath(QString::fromStdString(NativePath(Bytes(name.left(3).toStdU16String()))));
        name = name.mid(hasDrive ? 3 : 0).replace('\\', '/');
    }
    const QString whole = QDir::cleanPath(folder.absoluteFilePath(name));
    const QString found = QString::fromStdString(NativePath(DrivePath(whole.toStdString())));
    // The other spelling is used just when it exists and the typed one does not. The name of a new
    // file therefore keeps the letters as typed.
    return !QFileInfo::exists(whole) && QFileInfo::exists(found) ? found : whole;
}

class FileDialog {
public:
    FileDialog(OPENFILENAME& request, Purpose purpose, const void* text);

    bool run()
    {
        // A buffer that is too small does not keep the dialog open: answer returns true with fits_
        // cleared, and the error is set here, after the chooser is done.
        const bool isTaken = chooser_.run([this](const QStringList& files) { return take(files); });
        return isTaken && (fits_ || refuseDialog(FNERR_BUFFERTOOSMALL));
    }

private:
    bool has(uint32_t flag) const { return request_.Flags & flag; }
    bool asksForExtension() const { return request_.lpstrDefExt && *request_.lpstrDefExt; }
    // Counts from 1, like nFilterIndex. If the selected filter is not in the list, indexOf gives
    // -1 and the result is 0, which extensionOfType checks before it subtracts 1.
    uint32_t typeIndex() const { return uint32_t(chooser_.nameFilters().indexOf(chooser_.selectedNameFilter()) + 1); }
    QString extensionOfType() const { return typeIndex() ? types_[typeIndex() - 1].extension : ""; }
    bool hasExtension(const QString& file) const;
    QString withExtension(const QString& file) const;

    void begin();
    void addPane(const void* text);
    intptr_t tell(int notice, const QString& file = {});
    bool refuse(const QString& file, const char* reason) const;
    bool mayTake(const QString& file) const;
    bool mayReplace(const QString& file) const;
    bool take(const QStringList& chosen);
    bool answer(const QStringList& files);

    // Must stay declared before chooser_, whose initialiser already calls has() and so reads the
    // request.
    OPENFILENAME& request_;
    const Purpose purpose_;
    const std::vector<Type> types_;
    FileChooser chooser_;
    // Null if the request has neither a template nor a hook; tell then does nothing. Otherwise it
    // is a child of the chooser, which deletes it.
    CallersPane* pane_ = nullptr;
    bool fits_ = true;  // what is chosen into the caller's room
};

FileDialog::FileDialog(OPENFILENAME& request, Purpose purpose, const void* text)
    : request_(request),
      purpose_(purpose),
      types_(typesOf(request.lpstrFilter)),
      chooser_(request.hwndOwner,
               request.lpstrTitle && *request.lpstrTitle ? qtText(request.lpstrTitle)
                   : purpose == Purpose::Open            ? "Open"
                                                         : "Save As",
               text || has(OFN_SHOWHELP) ? FileChooser::Controls::Added : FileChooser::Controls::None)
{
    if (text || has(OFN_ENABLEHOOK))
        addPane(text);
    // Comes after the pane, since a hook may still change the request when its dialog starts, as
    // that of the folder browser does with lpstrInitialDir. CDN_INITDONE follows when folder, type
    // and name are set.
    begin();
    tell(CDN_INITDONE);
}

void FileDialog::addPane(const void* text)
{
    pane_ = new CallersPane(chooser_, request_, text);
    pane_->setParent(&chooser_);
    // A pane that is empty, or has no grid to go into, is hidden rather than dropped, because
    // notices still reach the hook through it.
    if (auto* const grid = qobject_cast<QGridLayout*>(chooser_.layout()); grid && !pane_->isEmpty())
        grid->addWidget(pane_, grid->rowCount(), 1, 1, 2);
    else
        pane_->hide();
    // The pane is the context object, so the connections end with it. The inner lambda copies its
    // values, since the signal's argument may be gone by the time it runs.
    const auto hears = [&](auto signal, int notice) {
        QObject::connect(&chooser_, signal, pane_,
                         [this, notice](const QString& file) { chooser_.later([=, this] { tell(notice, file); }); });
    };
    hears(&QFileDialog::currentChanged, CDN_SELCHANGE);
    hears(&QFileDialog::directoryEntered, CDN_FOLDERCHANGE);
    hears(&QFileDialog::filterSelected, CDN_TYPECHANGE);
    if (auto* const buttons = chooser_.findChild<QDialogButtonBox*>(); buttons && has(OFN_SHOWHELP))
        QObject::connect(buttons->addButton("&Help", QDialogButtonBox::HelpRole), &QPushButton::clicked, pane_,
                         [this] { chooser_.later([this] { tell(CDN_HELP); }); });
}

void FileDialog::begin()
{
    if (has(OFN_CHOOSEFOLDER)) {
        chooser_.setFileMode(QFileDialog::Directory);
        chooser_.setOption(QFileDialog::ShowDirsOnly);
    } else {
        chooser_.setAcceptMode(purpose_ == Purpose::Save ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
        // Names without their extension are taken, too.
        chooser_.setFileMode(has(OFN_ALLOWMULTISELECT) ? QFileDialog::ExistingFiles : QFileDialog::AnyFile);
    }
    QStringList shown;
    for (const Type& type : types_)
        shown += type.shown;
    chooser_.setNameFilters(shown);
    // An index of 0 wraps round to a huge number and fails the test like one beyond the list, so
    // the chooser's own choice stays. An index of 2 selects shown[1].
    if (request_.nFilterIndex - 1 < types_.size())
        chooser_.selectNameFilter(shown[request_.nFilterIndex - 1]);

    // A folder given in lpstrFile takes precedence over lpstrInitialDir.
    const std::string proposed = request_.lpstrFile, inFolder = WithoutFileName(proposed);
    const QString folder = folderFor(inFolder.empty() ? request_.lpstrInitialDir : inFolder.c_str());
    // The copy of the sample lies among the program's own things, where nobody would look for what he has saved.
    const bool isForBooks = !folder.startsWith(QString::fromStdString(FolderPath(Folder::Local) + "/Vellumia/"))
        && TakesNewFiles(DrivePath(folder.toStdString()));
    // Only saving is led elsewhere. Opening starts in the folder asked for, even one that takes no
    // new files.
    chooser_.setDirectory(purpose_ == Purpose::Save && !isForBooks ? folderFor(OwnFolder().c_str()) : folder);
    // A proposal such as "*.vlk" is a pattern and not a name, so it is kept out of the name box.
    if (const std::string name = proposed.substr(inFolder.size());
        !name.empty() && name.find_first_of("*?") == name.npos)
        chooser_.selectFile(QFileInfo(QString::fromStdString(NativePath(proposed))).fileName());
}

// The request tells what is chosen now. Non-zero: the hook says no, or has dealt with it.
intptr_t FileDialog::tell(int notice, const QString& file)
{
    if (!pane_)
        return 0;
    // The hook looks for the current path in lpstrFile, so it must be there before the notice goes
    // out. It is provisional: answer overwrites it.
    if (notice == CDN_SELCHANGE)
        CopyText(request_.lpstrFile, request_.nMaxFile, DrivePath(file.toStdString()));
    request_.nFilterIndex = typeIndex();
    return pane_->tell(notice);
}

// One that a type on offer or the desktop knows: "diary 29.12.2026", "diary v1.2b" and "St. John" have none. The
// desktop also knows programs by a single letter, but "class 7.c" is like "class 7.b".
bool FileDialog::hasExtension(const QString& file) const
{
    const QString suffix = QFileInfo(file).suffix().toLower();
    // Compares whole patterns, so "*" on offer does not turn every ending into an extension.
    const auto holdsIt = [&](const Type& type) { return type.patterns.contains("*." + suffix, Qt::CaseInsensitive); };
    return !suffix.isEmpty()
        && (suffix == qtText(request_.lpstrDefExt).toLower() || std::ranges::any_of(types_, holdsIt)
            || (suffix.size() > 1 && !QMimeDatabase().suffixForFileName("a." + suffix).isEmpty()));
}

// That of the type on show, or the caller's. A dot at the end asks for none.
QString FileDialog::withExtension(const QString& file) const
{
    // "notes." becomes "notes", even where the caller asks for an extension.
    if (file.endsWith('.'))
        return file.chopped(1);
    if (!asksForExtension() || hasExtension(file))
        return file;
    // With "vlk" as the caller's extension, "diary" becomes "diary.sbk" while a type of "*.sbk" is
    // on show, and "diary.vlk" while "*.*" is. In opening, the bare name stands if it exists and
    // the longer one does not.
    const QString ofType = extensionOfType();
    const QString longer = meantBy(file + (ofType.isEmpty() ? '.' + qtText(request_.lpstrDefExt) : ofType));
    return purpose_ == Purpose::Open && !QFileInfo::exists(longer) && QFileInfo::exists(file) ? file : longer;
}

// Answers that it is no good.
bool FileDialog::refuse(const QString& file, const char* reason) const
{
    const std::string name = FileNameFromUtf8(QFileInfo(file).fileName().toStdString());
    chooser_.say(name + '\n' + reason, MB_ICONEXCLAMATION);
    return false;
}

// If not, the user has been told why.
bool FileDialog::mayTake(const QString& file) const
{
    const QFileInfo info(file);
    const std::string path = DrivePath(file.toStdString());
    if (!info.dir().exists())
        return refuse(file, "Path does not exist.\nPlease verify that the correct path was given.");
    if (info.fileName().isEmpty() || info.isDir())
        return refuse(file, "The file name is not valid.");
    // MAX_PATH counts the closing NUL, so a path of exactly that many characters is already too
    // long.
    if (path.size() >= MAX_PATH)
        return refuse(file, "The names of this file and its folders are too long together.");
    const uint32_t attributes = GetFileAttributes(path);
    // Must directly follow GetFileAttributes, before another call can change the error. It has a
    // meaning only if the attributes are invalid, which is the only case where it is used.
    const bool isHidden = GetLastError() == ERROR_ACCESS_DENIED;  // behind another user's link
    if (attributes == INVALID_FILE_ATTRIBUTES && has(OFN_FILEMUSTEXIST))
        return refuse(file, "File not found.\nPlease verify that the correct file name was given.");
    if (attributes == INVALID_FILE_ATTRIBUTES && purpose_ == Purpose::Save
        && (isHidden || !TakesNewFiles(WithoutFileName(path))))
        return refuse(file, "You cannot save anything in this folder.\nPlease choose another one.");
    if (attributes != INVALID_FILE_ATTRIBUTES && has(OFN_NOREADONLYRETURN) && attributes & FILE_ATTRIBUTE_READONLY)
        return refuse(file, "This file is read-only.\nPlease use a different file name.");
    // The question about replacing comes last, so that nobody is asked about a file that would
    // then be refused.
    return purpose_ == Purpose::Open || !has(OFN_OVERWRITEPROMPT) || mayReplace(file);
}

// Whoever asks for no extension may add that of the type on show by himself, and write over that file.
bool FileDialog::mayReplace(const QString& file) const
{
    // With no default extension and "*.vlk" on show, "diary" is checked together with "diary.vlk".
    // The first No ends the questions and refuses the choice.
    QStringList written = {file};
    if (!asksForExtension() && !extensionOfType().isEmpty())
        written += meantBy(file + extensionOfType());
    return std::ranges::all_of(written, [&](const QString& each) {
        const std::string name = FileNameFromUtf8(QFileInfo(each).fileName().toStdString());
        return !QFileInfo::exists(each)
            || chooser_.say(name + " already exists.\nDo you want to replace it?",
                            MB_YESNO | MB_DEFBUTTON2 | MB_ICONEXCLAMATION)
            == IDYES;
    });
}

// Runs when the user accepts. True ends the dialog; false lets him go on, after a refusal or after
// moving into a folder.
bool FileDialog::take(const QStringList& chosen)
{
    const auto* const name = chooser_.findChild<QLineEdit*>("fileNameEdit");
    const QString typed = name ? name->text().trimmed() : "";
    if (name && pane_) {
        // For this notice lpstrFile holds the text as typed, not a path. If the hook answers
        // non-zero, the dialog ends as taken with the request as the hook left it, and answer does
        // not run.
        CopyText(request_.lpstrFile, request_.nMaxFile, Bytes(typed.toStdU16String()));
        if (tell(CDN_NAMETYPED))
            return true;
    }
    // Several are typed in quotation marks, whatever is asked for.
    if (chosen.size() > 1 && !has(OFN_ALLOWMULTISELECT))
        return refuse(typed, "The file name is not valid.");
    if (chosen.isEmpty())
        return false;
    QStringList files;
    for (const QString& file : chosen)
        files += meantBy(file);
    if (has(OFN_CHOOSEFOLDER))
        return QFileInfo(files[0]).isDir() ? answer(files) : refuse(files[0], "This folder cannot be opened.");
    // A single folder is a place to go to and not an answer: typing "Books" opens that folder in
    // the dialog.
    if (files.size() == 1 && QFileInfo(files[0]).isDir())
        return chooser_.setDirectory(files[0]), false;
    // The extension is added first, so that existence, length and replacing are judged by the
    // final name. One refused file holds back the whole choice.
    for (QString& file : files)
        if (file = withExtension(file); !mayTake(file))
            return false;
    return answer(files);
}

// One path, or the folder and the names, each with its NUL.
bool FileDialog::answer(const QStringList& files)
{
    const std::string first = DrivePath(files[0].toStdString());
    size_t name = FindLastSeparator(first) + 1;
    const size_t dot = first.rfind('.');
    // For "C:\Books\diary.vlk" the name starts at 9 and the extension at 15. Without a dot in the
    // name, the offset is that of the closing NUL; a dot in a folder's name does not count.
    request_.nFileExtension = uint16_t(files.size() > 1 ? 0 : dot == first.npos || dot < name ? first.size() : dot + 1);
    if (request_.lpstrFileTitle)
        CopyText(request_.lpstrFileTitle, request_.nMaxFileTitle, first.substr(name));
    std::string text = first;
    if (files.size() > 1) {
        // Several files give "C:\Books", then each name behind a NUL. The separator is dropped,
        // except in a root such as "C:\", which needs it. The names begin one past the NUL, here
        // at 9.
        text.resize(name > 3 ? name - 1 : name);
        name = text.size() + 1;
        for (const QString& file : files)
            text += '\0' + FileNameFromUtf8(QFileInfo(file).fileName().toStdString());
    }
    request_.nFileOffset = uint16_t(name);
    // Where several files are allowed, a second NUL closes the list, even if just one was chosen.
    // Both count towards the room needed.
    text.append(has(OFN_ALLOWMULTISELECT) ? 2 : 1, '\0');
    fits_ = text.size() <= request_.nMaxFile;
    if (!fits_)
        return true;
    std::ranges::copy(text, request_.lpstrFile);
    // The hook sees the finished answer and can still reject it, which leaves the dialog open.
    if (tell(CDN_FILEOK))
        return false;
    // Needed although tell sets it too, because without a pane tell returns before doing so.
    request_.nFilterIndex = typeIndex();
    // Either flag is enough to leave the current directory alone.
    if (!has(OFN_NOCHANGEDIR | OFN_CHOOSEFOLDER))
        SetCurrentDirectory(WithoutFileName(first));
    return true;
}

bool chooseFile(OPENFILENAME& request, Purpose purpose)
{
    if (!request.lpstrFile || request.nMaxFile == 0)
        return refuseDialog(FNERR_BUFFERTOOSMALL);
    if (request.Flags & OFN_ENABLEHOOK && !request.lpfnHook)
        return refuseDialog(CDERR_NOHOOK);
    const bool hasTemplate = request.Flags & OFN_ENABLETEMPLATE;
    const HRSRC resource = hasTemplate ? FindResource(request.hInstance, request.lpTemplateName, RT_DIALOG) : HRSRC();
    const void* const text = resource ? LockResource(LoadResource(request.hInstance, resource)) : nullptr;
    if (hasTemplate && !text)
        return refuseDialog(CDERR_FINDRESFAILURE);
    // Clears the error before the dialog starts, so that a mere Cancel is not taken for an earlier
    // failure.
    refuseDialog(0);
    bool isChosen = false;
    // The test inside keeps a FileDialog from being made on another thread; the result is then
    // false.
    CallOnUiThread([&] { isChosen = isUiThread() && FileDialog(request, purpose, text).run(); });
    return isChosen;
}

}

bool GetOpenFileName(OPENFILENAME* request) { return chooseFile(*request, Purpose::Open); }

bool GetSaveFileName(OPENFILENAME* request) { return chooseFile(*request, Purpose::Save); }

// Tries the documents first, then the home folder. The answer is empty if neither takes new files.
std::string OwnFolder()
{
    for (const auto place : {QStandardPaths::DocumentsLocation, QStandardPaths::HomeLocation}) {
        const std::string folder = DrivePath(QStandardPaths::writableLocation(place).toStdString());
        if (TakesNewFiles(folder))
            return folder;
    }
    return "";
}

}
