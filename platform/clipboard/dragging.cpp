// Drag and drop. No target runs inside Qt's events: they are noted, and carried out when a window of
// this file gets its message. So Qt hears what the target has answered to the move before.

#include "platform/inner/clipboard.h"

#include "platform/inner/mimedata.h"
#include "platform/inner/native.h"
#include "platform/inner/queue.h"
#include "platform/input.h"

#include <QDrag>
#include <QDropEvent>
#include <QGuiApplication>
#include <QMimeData>

#include <deque>
#include <map>

namespace platform {
namespace {

// Turns drag events on the program's windows into calls to the IDropTarget registered for the
// window under the pointer. The event filter makes a Step of each event, queues it and posts a
// message; messengerProc then takes the steps in order, and carryOut enters, moves over, leaves or
// drops on the target. What comes back is effect_, which moveTo and leave write and the filter
// reads at a later event. Copying is the only effect offered and accepted.
constexpr char messengerClass[] = "DropMessenger";

struct Step {
    QEvent::Type type;
    POINT point;  // on the screen
    uint32_t keys = 0;
    ComPtr<IDataObject> data;
};

uint32_t keysOf(const QDropEvent& event)
{
    return (event.buttons() & Qt::LeftButton ? MK_LBUTTON : 0) | (event.buttons() & Qt::RightButton ? MK_RBUTTON : 0)
        | (event.modifiers() & Qt::ShiftModifier ? MK_SHIFT : 0)
        | (event.modifiers() & Qt::ControlModifier ? MK_CONTROL : 0);
}

// Qt's data are gone when the event ends. While they are only dragged, their formats are all that counts.
ComPtr<IDataObject> dataOf(const QDropEvent& event)
{
    const QMimeData& dragged = *event.mimeData();
    // The fetcher shares it, so it lives as long as the data object. It is filled only for the
    // drop: before that, a target can ask which formats there are, but GetData fails.
    const auto copy = std::make_shared<QMimeData>();
    if (event.type() == QEvent::Drop)
        for (const QString& type : dragged.formats())
            copy->setData(type, dragged.data(type));
    return makeDataObject(importableFormats(dragged), [copy](uint32_t format) { return importFormat(*copy, format); });
}

class Drags : public QObject {
public:
    // Never destroyed: the targets' libraries may have gone before it.
    static Drags& instance()
    {
        static Drags& drags = *new Drags;
        return drags;
    }

    std::map<HWND, ComPtr<IDropTarget>> targets;

private:
    Drags()
    {
        const WNDCLASS description{.lpfnWndProc = messengerProc, .lpszClassName = messengerClass};
        RegisterClass(&description);
        messenger_ = CreateWindowEx(0, messengerClass, "", WS_POPUP, 0, 0, 0, 0, 0, 0, 0, nullptr);
        qApp->installEventFilter(this);
    }

    static LRESULT messengerProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
    {
        if (message != WM_USER)
            return DefWindowProc(window, message, wParam, lParam);
        for (Drags& drags = instance(); !drags.steps_.empty();) {
            // Taken off the queue before it is carried out: a target that lets messages run, say
            // with a dialog, leads back in here and must find the next step, not this one again.
            const Step step = std::move(drags.steps_.front());
            drags.steps_.pop_front();
            drags.carryOut(step);
        }
        return 0;
    }

    bool eventFilter(QObject* receiver, QEvent* event) override
    {
        const QEvent::Type type = event->type();
        // The four types of drag events have consecutive numbers. Only a QWindow passes, which the
        // cast below relies on.
        if (type < QEvent::DragEnter || type > QEvent::Drop || !receiver->isWindowType())
            return false;
        Step step{type, {}, 0, {}};
        // A QDragLeaveEvent is no QDropEvent: it has neither a point nor data.
        if (type != QEvent::DragLeave) {
            auto& drag = static_cast<QDropEvent&>(*event);
            const QPoint point = static_cast<QWindow*>(receiver)->mapToGlobal(drag.position().toPoint());
            step = {type, {point.x(), point.y()}, keysOf(drag), type == QEvent::DragMove ? nullptr : dataOf(drag)};
            drag.setDropAction(Qt::CopyAction);
            // Without the first, no moves follow.
            drag.setAccepted(type == QEvent::DragEnter || effect_ != DROPEFFECT_NONE);
        }
        steps_.push_back(std::move(step));
        PostMessage(messenger_, WM_USER, 0, 0);
        return true;
    }

    ComPtr<IDropTarget> targetAt(POINT point) const
    {
        // From the innermost window outwards, so a field without a target is served by its dialog.
        // A disabled window ends the search with no target. So does one that isn't a child, as
        // GetParent would give its owner.
        for (HWND window = WindowFromPoint(point); window && IsWindowEnabled(window); window = GetParent(window)) {
            if (const auto found = targets.find(window); found != targets.end())
                return found->second;
            if (!(GetWindowLong(window, GWL_STYLE) & WS_CHILD))
                break;
        }
        return {};
    }

    void leave()
    {
        effect_ = DROPEFFECT_NONE;
        // entered_ is empty before the call, so nothing that runs inside DragLeave can leave the
        // same target twice.
        if (const ComPtr<IDropTarget> left = std::exchange(entered_, {}))
            left->DragLeave();
    }

    void moveTo(const Step& step)
    {
        const ComPtr<IDropTarget> target = data_ ? targetAt(step.point) : nullptr;
        uint32_t effect = DROPEFFECT_COPY;
        HRESULT result = E_FAIL;
        if (target.get() != entered_.get()) {
            leave();
            if ((entered_ = target))
                result = target->DragEnter(data_.get(), step.keys, step.point, &effect);
        } else if (target && step.type == QEvent::DragMove) {
            result = target->DragOver(step.keys, step.point, &effect);
        } else {
            // Still no target, or a drop on the one already entered, whose last answer stands.
            return;
        }
        // A target that would only move or link counts as one that refuses.
        effect_ = SUCCEEDED(result) ? effect & DROPEFFECT_COPY : DROPEFFECT_NONE;
    }

    void carryOut(const Step& step)
    {
        if (step.data)
            data_ = step.data;
        if (step.type != QEvent::DragLeave)
            moveTo(step);
        // An effect other than none implies an entered target. Drop takes the place of DragLeave,
        // so entered_ is emptied first; a target that has refused gets DragLeave from leave()
        // below instead.
        if (uint32_t effect = effect_; step.type == QEvent::Drop && effect != DROPEFFECT_NONE)
            std::exchange(entered_, {})->Drop(step.data.get(), step.keys, step.point, &effect);
        if (step.type == QEvent::Drop || step.type == QEvent::DragLeave) {
            leave();
            data_.reset();
        }
    }

    HWND messenger_ = 0;
    std::deque<Step> steps_;
    ComPtr<IDataObject> data_;
    ComPtr<IDropTarget> entered_;
    uint32_t effect_ = DROPEFFECT_NONE;  // its last answer
};

}

HRESULT RegisterDragDrop(HWND window, IDropTarget* target)
{
    if (!target)
        return E_INVALIDARG;
    if (!IsWindow(window))
        return DRAGDROP_E_INVALIDHWND;
    auto& targets = Drags::instance().targets;
    // The map would otherwise keep the targets of windows that went without RevokeDragDrop.
    std::erase_if(targets, [](const auto& entry) { return !IsWindow(entry.first); });
    return targets.try_emplace(window, target).second ? S_OK : DRAGDROP_E_ALREADYREGISTERED;
}

HRESULT RevokeDragDrop(HWND window)
{
    return Drags::instance().targets.erase(window) ? S_OK : DRAGDROP_E_NOTREGISTERED;
}

}
