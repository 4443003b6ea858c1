// The dialog comes and goes here; what its choice means, filedialog.cpp and folderbrowser.cpp know.

#include "platform/inner/filechooser.h"

#include "platform/choose.h"
#include "platform/control.h"
#include "platform/endrequest.h"
#include "platform/inner/attention.h"
#include "platform/inner/clock.h"
#include "platform/inner/dialog.h"
#include "platform/inner/keyboard.h"
#include "platform/inner/native.h"
#include "platform/inner/path.h"
#include "platform/inner/wide.h"
#include "platform/inner/xserver.h"

#include "common/guards.h"

#include <QApplication>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QScreen>
#include <QShortcut>
#include <QSplitter>
#include <QStandardPaths>
#include <QTreeView>

namespace platform {
namespace {

FileChooser* opened = nullptr;

QList<QUrl> places()
{
    QList<QUrl> urls = {QUrl("file:")};
    for (const auto place : {QStandardPaths::HomeLocation, QStandardPaths::DesktopLocation,
                             QStandardPaths::DocumentsLocation, QStandardPaths::DownloadLocation})
        if (const QUrl url = QUrl::fromLocalFile(QStandardPaths::writableLocation(place));
            QDir(url.toLocalFile()).exists() && !urls.contains(url))
            urls += url;
    return urls;
}

}

FileChooser* openChooser() { return opened; }

QWindow* chooserBelow()
{
    return opened && opened->isBusy() && opened->windowHandle()->isVisible() ? opened->windowHandle() : nullptr;
}

QString qtText(const char* bytes) { return QString::fromStdU16String(Wide(bytes ? bytes : "")); }

QString folderFor(const char* wished)
{
    const std::string folder = wished && *wished ? NativePath(wished) : "";
    const bool isThere = !folder.empty() && QDir(QString::fromStdString(folder)).exists();
    return QString::fromStdString(isThere ? folder : NativePath(GetCurrentDirectory()));
}

// None is named while he is in another program. It is for the window that he has left.
FileChooser::FileChooser(HWND owner, const QString& title, Controls controls)
    : owner_(GetTopLevelWindow(owner ? owner : FocusOnReturn()))
{
    setWindowTitle(qtText(TitleWithOrigin(Bytes(title.toStdU16String())).c_str()));
    // Tests know Qt's.
    const bool isDesktops = controls == Controls::None && desktopFrames() && !IsTestClock();
    // Who asks for a file asks himself whether it may be replaced: it may yet get an ending.
    setOptions(DontUseCustomDirectoryIcons | DontConfirmOverwrite | (isDesktops ? Options() : DontUseNativeDialog));
    setSidebarUrls(places());
    arrange();
}

// None of this is there in the desktop's own.
void FileChooser::arrange()
{
    // Other programs copy the ends of lines with a name.
    if (auto* const name = findChild<QLineEdit*>("fileNameEdit"))
        connect(name, &QLineEdit::textChanged, this, [name](const QString& text) {
            if (text.contains('\n'))
                name->setText(text.trimmed());
        });
    if (auto* const label = findChild<QLabel*>("fileTypeLabel")) {
        setLabelText(FileType, "Files of &type:");
        label->setBuddy(findChild<QWidget*>("fileTypeCombo"));
    }
    if (auto* const split = findChild<QSplitter*>("splitter"))
        split->setSizes({150, 600});
    if (auto* const files = findChild<QTreeView*>("treeView")) {
        files->hideColumn(2);  // "DOS/Windows executable"
        files->header()->resizeSection(0, 330);
        files->header()->resizeSection(1, 90);
        files->header()->setStretchLastSection(true);
    }
    // Menus, and the question before a file is deleted, would run in a loop of Qt's, while the program stands still.
    for (QAbstractItemView* const view : findChildren<QAbstractItemView*>())
        view->setContextMenuPolicy(Qt::NoContextMenu);
    for (QShortcut* const shortcut : findChildren<QShortcut*>())
        shortcut->setEnabled(false);
}

void FileChooser::later(std::function<void()> act)
{
    acts_.push_back(std::move(act));
    queueOfThread().arrived();
}

void FileChooser::accept()
{
    later([this] {
        const QStringList files = selectedFiles();
        // The desktop's own would keep the keys that a box above it is to get.
        if (testAttribute(Qt::WA_DontShowOnScreen))
            hide();
        isTaken_ = takes_(files);
        if (!isTaken_)
            refuse();
    });
}

void FileChooser::reject()
{
    later([this] { isLeft_ = true; });
}

// What he types next takes the place of the name that was refused.
void FileChooser::refuse()
{
    if (auto* const name = findChild<QLineEdit*>("fileNameEdit")) {
        name->selectAll();
        name->setFocus();
    } else {
        comeUp();
    }
}

bool FileChooser::eventFilter(QObject* receiver, QEvent* event)
{
    if (receiver != windowHandle())
        return QFileDialog::eventFilter(receiver, event);
    bool isIgnored = isBusy_ && (event->isInputEvent() || event->type() == QEvent::Close);
    const bool isPress = event->type() == QEvent::KeyPress;
    if (desktopFrames() && (isPress || event->type() == QEvent::KeyRelease)) {
        const auto& key = static_cast<const QKeyEvent&>(*event);
        // Held, it has answered the dialog before.
        isIgnored = isIgnored || (isPress && key.key() == Qt::Key_Return && keyIsDown(VK_RETURN));
        postKey(0, key, true);
    }
    return isIgnored || QFileDialog::eventFilter(receiver, event);
}

int FileChooser::say(const std::string& text, uint32_t flags) const
{
    return MessageBox(owner_, text.c_str(), Bytes(windowTitle().toStdU16String()).c_str(), flags);
}

void FileChooser::comeUp()
{
    winId();
    if (const Window* const w = ownWindow(owner_); w && w->native) {
        windowHandle()->setTransientParent(w->native.get());
        windowHandle()->setIcon(w->native->icon());
        resize(size().expandedTo({760, 440}).boundedTo(screen()->availableSize() * 9 / 10));
        move(w->native->frameGeometry().center() - rect().center());
    }
    hearHeldKeys(*windowHandle());
    show();
}

bool FileChooser::run(const std::function<bool(const QStringList& files)>& takes)
{
    ComingUp comesUp(isAnsweringEnd());
    if (!comesUp || queueOfThread().quit)
        return false;
    takes_ = takes;
    const Replaced one(opened, this);
    const HWND focus = FocusOnReturn();
    const HWND disabled = owner_ && !EnableWindow(owner_, false) ? owner_ : 0;
    const AtExit leave([&] {
        // It takes the dialog's place.
        if (disabled) {
            EnableWindow(disabled, true);
            SetFocus(focus);
        }
        hide();
        noteAnswer();
        PostMessage(owner_, WM_NULL, 0, 0);  // a loop may look only after a message whether something has changed
    });
    // Behind a window that stays above all others nobody could answer it.
    setWindowFlag(Qt::WindowStaysOnTopHint, std::ranges::any_of(natives(), [](const Native* n) {
                      return n->isVisible() && n->flags() & Qt::WindowStaysOnTopHint;
                  }));
    comeUp();
    windowHandle()->installEventFilter(this);
    // Who clicks on a window that waits for the dialog goes on in that, or in the box that the dialog waits for.
    connect(qGuiApp, &QGuiApplication::focusWindowChanged, this, [this](QWindow* window) {
        const Native* const native = nativeOf(window);
        const HWND box = GetActiveWindow();
        if (native && !IsWindowEnabled(native->top) && !isBusy_) {
            raise();
            activateWindow();
        } else if (window == windowHandle() && isBusy_ && IsWindowEnabled(box) && NativeOf(box)) {
            NativeOf(box)->requestActivate();
        }
    });
    while (!isTaken_ && !isLeft_) {
        if (!Pump([&] { return !acts_.empty() || (owner_ && !IsWindow(owner_)); }) || acts_.empty())
            return false;
        const std::function<void()> act = std::move(acts_.front());
        acts_.pop_front();
        {
            const Replaced busy(isBusy_, true);
            // Names that it proposes would keep the mouse from a box.
            if (QWidget* const proposed = QApplication::activePopupWidget())
                proposed->close();
            act();
        }
        if (!isTaken_ && !isLeft_ && !isActiveWindow())
            activateWindow();  // after a box above it
    }
    return isTaken_;
}

}
