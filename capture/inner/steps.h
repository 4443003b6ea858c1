// The description of a state: an Object for each Window of the capture, and the input that led on.
#pragma once

#include "capture/inner/mapping.h"
#include "capture/inner/writer.h"
#include "platform/xml.h"

namespace capture {

class StepAnalyzer {
public:
    StepAnalyzer(Watcher& watcher, const MappingTable& mapping, BlackBoxList blackBoxes, AnalysisWriter& writer)
        : watcher_(watcher), mapping_(mapping), blackBoxes_(std::move(blackBoxes)), writer_(writer)
    {
    }

    // windows.cpp
    // A window that has no object leaves its place to those of its children.
    void walkWindow(XmlNode window, int step, bool isInCommandBar = false);
    // The events are those between this state and the next.
    void writeDeletedObjects(const std::vector<XmlNode>& events, int step);
    // Around all objects but deleted ones and the buttons of tool bars. Nothing while there are none.
    std::optional<RECT> boundingBox() const;

private:
    enum class Extend : bool { No, Yes };
    static constexpr int farOut = 10000;

    static bool isRenderable(XmlNode window);
    void writeGenericObject(XmlNode window, const std::string& windowClass, const ControlMapping* control,
                            const std::string& handle);
    void WriteObjectHeader(const std::string& handle, const std::string& parent, const std::string& windowClass);
    void WriteBounds(XmlNode window, Extend extend);
    void WriteStyleProperties(const ControlMapping& control, const std::string& style);
    void WriteExtendedStyleProperties(XmlNode window);
    void writeMatching(const StyleMappings& mappings, const std::string& style);

    // controls.cpp
    // True: the object is complete, with all that lies in it.
    bool MapSpecialControl(XmlNode window, const std::string& windowClass, const ControlMapping* control, int step);
    void MapComboBox(XmlNode outer, const ControlMapping* control, bool hasInnerBox);
    void MapToolBar(XmlNode bar, const ControlMapping* control, int step);
    void MapToolBarButton(XmlNode button, const std::string& barHandle, const std::string& barStyle);
    void writeControlProperties(XmlNode window, const ControlMapping& control);
    void WriteStateElements(XmlNode node, const std::string& windowClass);
    void WriteItems(XmlNode node, std::string_view itemPath, std::string_view selectionPath);

    Watcher& watcher_;
    const MappingTable& mapping_;
    BlackBoxList blackBoxes_;
    AnalysisWriter& writer_;
    RECT box_{farOut, farOut, 0, 0};
    bool describesDeleted_ = false;
};

RECT rectangleOf(XmlNode window);
std::string textOf(const RECT& rectangle);

// The events of a capture.
class Events {
public:
    explicit Events(XmlNode root);

    // Those between this state and the next, in their order.
    const std::vector<XmlNode>& after(int step) const;
    void writeTrigger(AnalysisWriter& writer, int step) const;

private:
    std::unordered_map<std::string, std::vector<XmlNode>> byState_;  // that they lead to
    std::unordered_map<std::string, XmlNode> byId_;
};

}
