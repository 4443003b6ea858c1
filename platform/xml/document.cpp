// XML files through libxml2.

#include "platform/xml.h"

#include "common/guards.h"
#include "platform/file.h"

#include <libxml/parser.h>

namespace platform {
namespace {

// Loads a whole file into memory, has libxml2 build a tree from it, and answers questions by
// walking that tree. The constructor keeps the tree only if parsing ended without an error at the
// last byte. Nodes are bare pointers into the tree, which copies of a document share and the last
// of them frees. Lookups by path go through visit, whose visitor decides whether the search goes
// on.
constexpr int64_t largestFile = 64 << 20;

// Empty when it can't be read.
std::string contentsOf(std::string_view path)
{
    const HANDLE file = CreateFile(path, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING);
    if (file == INVALID_HANDLE_VALUE)
        return "";
    const AtExit close([&] { CloseHandle(file); });
    const int64_t size = GetFileSize(file);
    // A size below 1 or above 64 MB gives an empty buffer, which the constructor treats like a
    // file that can't be read. The limit also keeps the casts to uint32_t here and to int at the
    // parser from losing anything.
    std::string bytes(size > 0 && size <= largestFile ? size_t(size) : 0, '\0');
    uint32_t done = 0;
    bytes.resize(ReadFile(file, bytes.data(), uint32_t(bytes.size()), &done) ? done : 0);
    return bytes;
}

// libxml2 calls this when it meets a document type. Clearing wellFormed makes the read return no
// tree, and stopping spares the rest of the file.
void refuseDocumentType(void* parser, const xmlChar*, const xmlChar*, const xmlChar*)
{
    static_cast<xmlParserCtxt*>(parser)->wellFormed = 0;
    xmlStopParser(static_cast<xmlParserCtxt*>(parser));
}

bool isNamed(const xmlNode& node, std::string_view name)
{
    // Text and comment nodes have names too, such as "text", so the type is checked first. The
    // name compared is the one without its prefix.
    return node.type == XML_ELEMENT_NODE && name == reinterpret_cast<const char*>(node.name);
}

// Until the visitor answers true.
bool visit(void* parent, std::string_view path, const auto& visitor)
{
    const size_t slash = path.find('/');
    // With "a/b", the first a that has no b doesn't end the search: it goes on in the next a. A
    // document can be the parent, too, because its first fields are laid out like those of a node.
    for (xmlNode* child = parent ? static_cast<xmlNode*>(parent)->children : nullptr; child; child = child->next)
        if (isNamed(*child, path.substr(0, slash))
            && (slash == path.npos ? visitor(child) : visit(child, path.substr(slash + 1), visitor)))
            return true;
    return false;
}

std::string takeText(xmlChar* text)
{
    const AtExit release([&] { xmlFree(text); });
    return text ? reinterpret_cast<const char*>(text) : "";
}

}

std::vector<XmlNode> XmlNode::all(std::string_view path) const
{
    std::vector<XmlNode> found;
    visit(node_, path, [&](xmlNode* node) { return found.push_back(XmlNode(node)), false; });
    return found;
}

XmlNode XmlNode::first(std::string_view path) const
{
    XmlNode found;
    visit(node_, path, [&](xmlNode* node) { return found = XmlNode(node), true; });
    return found;
}

// Of several children with that name, the first one counts. A missing child reads as "", so an
// empty text also finds an element without the child.
XmlNode XmlNode::firstWith(std::string_view path, std::string_view child, std::string_view text) const
{
    for (const XmlNode node : all(path))
        if (node.text(child) == text)
            return node;
    return {};
}

bool XmlNode::hasDescendant(std::string_view name) const
{
    for (xmlNode* child = node_ ? static_cast<xmlNode*>(node_)->children : nullptr; child; child = child->next)
        if (isNamed(*child, name) || (child->type == XML_ELEMENT_NODE && XmlNode(child).hasDescendant(name)))
            return true;
    return false;
}

std::string XmlNode::text() const { return node_ ? takeText(xmlNodeGetContent(static_cast<xmlNode*>(node_))) : ""; }

std::string XmlNode::attribute(const char* name) const
{
    return node_ ? takeText(xmlGetProp(static_cast<xmlNode*>(node_), reinterpret_cast<const xmlChar*>(name))) : "";
}

std::string XmlNode::markup() const
{
    if (!node_)
        return "";
    // A copy declares the name spaces that it had from above.
    auto* const node = static_cast<xmlNode*>(node_);
    const std::unique_ptr<xmlNode, void (*)(xmlNode*)> copy(xmlDocCopyNode(node, node->doc, 1), xmlFreeNode);
    const std::unique_ptr<xmlBuffer, void (*)(xmlBuffer*)> buffer(xmlBufferCreate(), xmlBufferFree);
    const bool isWritten = copy && buffer && xmlNodeDump(buffer.get(), node->doc, copy.get(), 0, 0) > 0;
    return isWritten ? reinterpret_cast<const char*>(xmlBufferContent(buffer.get())) : "";
}

XmlDocument::XmlDocument(std::string_view file)
{
    [[maybe_unused]] static const bool isStarted = (xmlInitParser(), true);
    const std::string bytes = contentsOf(file);
    const std::unique_ptr<xmlParserCtxt, void (*)(xmlParserCtxt*)> parser(xmlNewParserCtxt(), xmlFreeParserCtxt);
    if (bytes.empty() || !parser)
        return;
    parser->sax->internalSubset = refuseDocumentType;
    constexpr int options = XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING | XML_PARSE_COMPACT;
    // A tree that comes back is still on trial. A prefix that isn't declared clears nsWellFormed
    // but not wellFormed, and "<a/>" followed by a NUL and 4 more bytes has 4 of its 9 bytes
    // consumed. In both cases the tree is freed again below.
    if (xmlDoc* const document =
            xmlCtxtReadMemory(parser.get(), bytes.data(), int(bytes.size()), nullptr, nullptr, options))
        document_ = std::shared_ptr<xmlDoc>(document, xmlFreeDoc);
    // The library hands out what it has when it gives up, and stops at a NUL as if at the end.
    if (parser->errNo || !parser->nsWellFormed || xmlByteConsumed(parser.get()) != long(bytes.size()))
        document_.reset();
}

}
