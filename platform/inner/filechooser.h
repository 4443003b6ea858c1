// Qt's dialog for files and folders, or the desktop's own.
#pragma once

#include "platform/types.h"

#include <QFileDialog>

#include <deque>
#include <functional>
#include <optional>

namespace platform {

// Its event handlers only note what the user does. A loop of ours does it: there boxes can ask him about it, hooks can
// hear of it, and the rest of the program goes on.
class FileChooser final : public QFileDialog {
public:
    // The desktop's own takes no controls.
    enum class Controls { None, Added };

    FileChooser(HWND owner, const QString& title, Controls controls = Controls::None);

    // Until he leaves, or what he has chosen is taken.
    bool run(const std::function<bool(const QStringList& files)>& takes);
    void later(std::function<void()> act);
    // What the user does in it now is for nobody: a box or another dialog has come up above it.
    bool isBusy() const { return isBusy_; }
    // In a box above it. The button pressed.
    int say(const std::string& text, uint32_t flags) const;

private:
    void accept() override;
    void reject() override;
    bool eventFilter(QObject* receiver, QEvent* event) override;
    void arrange();
    void comeUp();
    void refuse();

    const HWND owner_;
    std::deque<std::function<void()>> acts_;
    std::function<bool(const QStringList& files)> takes_;
    bool isTaken_ = false, isLeft_ = false;
    bool isBusy_ = false;
};

// Property of one: the dialog with the controls of its caller.
constexpr const char* addedControls = "addedControls";

// The one that is open, or null.
FileChooser* openChooser();

QString qtText(const char* bytes);
// The native one, or else the current one.
QString folderFor(const char* wished);

}
