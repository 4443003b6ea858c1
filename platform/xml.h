// XML files, to be read. Texts are UTF-8. A file is all there is: one with a document type is refused,
// so nothing is ever fetched or expanded. It may have 64 MB and 256 levels.
//
// A library of its own, vlplatformxml.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

#pragma GCC visibility push(default)

// An element, good while its document lives; or none, which has no text and no children.
// A path is names of children, parted by "/".
class XmlNode {
public:
    XmlNode() = default;

    explicit operator bool() const { return node_ != nullptr; }
    // In the order of the document.
    std::vector<XmlNode> all(std::string_view path) const;
    XmlNode first(std::string_view path) const;
    // The first that has a child with exactly this text.
    XmlNode firstWith(std::string_view path, std::string_view child, std::string_view text) const;
    bool hasDescendant(std::string_view name) const;

    // Of the element and all within it, as it is stored.
    std::string text() const;
    std::string text(std::string_view path) const { return first(path).text(); }
    std::string attribute(const char* name) const;
    // From its start tag to its end tag.
    std::string markup() const;

private:
    friend class XmlDocument;
    explicit XmlNode(void* node) : node_(node) {}

    void* node_ = nullptr;
};

class XmlDocument {
public:
    explicit XmlDocument(std::string_view file);

    explicit operator bool() const { return document_ != nullptr; }
    // What holds the outermost element.
    XmlNode top() const { return XmlNode(document_.get()); }

private:
    std::shared_ptr<void> document_;
};

#pragma GCC visibility pop

}
