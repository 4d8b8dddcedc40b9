/*
 * Turns an XML file into a tree of named nodes and looks up settings in it. Load() parses the text
 * and copies the elements into the tree; the getters find a node with GetSection() and convert its
 * text. Set(), Merge() and Load() add nodes through GetOrCreate(), so a name occurs once per
 * level. A missing key gives the default silently, while a value of the wrong kind also logs a
 * warning.
 */
#include "platform/runtime/config.h"

#include <pugixml.hpp>

#include "platform/runtime/exception.h"
#include "platform/runtime/files.h"
#include "platform/runtime/log.h"
#include "platform/runtime/string_util.h"

namespace Welmo::Service {

namespace {

void LogWrongKind(const std::string& key, const std::string& value, const char* wanted) {
    Logger::sDefaultLogger->Log(LEVEL_WARNING, "The setting %1 must be %3, but is %2. Its default is used instead.",
                                key, value, wanted);
}

std::string Quote(const std::string& text) { return '"' + text + '"'; }

}  // namespace

ConfigNode* ConfigNode::FindChild(const std::string& name) const {
    for (const auto& [childName, child] : _sections) {
        if (childName == name) return child.Get();
    }
    return nullptr;
}

// Walks down one level per part of the key: "log/level" looks up "log", then "level" below it.
// Empty parts are skipped, so "/log/" means "log", and an empty key returns this node.
ConfigNode* ConfigNode::GetSection(const std::string& key) const {
    const ConfigNode* node = this;
    for (std::size_t start = 0; node != nullptr && start <= key.size();) {
        const std::size_t end = std::min(key.find('/', start), key.size());
        if (end > start) node = node->FindChild(key.substr(start, end - start));
        start = end + 1;
    }
    return const_cast<ConfigNode*>(node);
}

// Creates the missing nodes one level per call. Nodes live on the heap, so pointers to them stay
// valid when `_sections` grows.
ConfigNode* ConfigNode::GetOrCreate(const std::string& key) {
    const std::size_t end = key.find('/');
    const std::string name = key.substr(0, end);
    ConfigNode* child = FindChild(name);
    if (child == nullptr) {
        child = new ConfigNode;
        _sections.emplace_back(name, child);
    }
    return end == std::string::npos ? child : child->GetOrCreate(key.substr(end + 1));
}

std::string ConfigNode::GetString(const std::string& key, const std::string& defaultValue) const {
    const ConfigNode* node = GetSection(key);
    if (node == nullptr) return defaultValue;
    // An empty element without children is a valid empty string. Only a node that has children but
    // no text counts as a section here.
    if (node->_value.empty() && !node->_sections.empty()) {
        LogWrongKind(key, "a section", "a string");
        return defaultValue;
    }
    return node->_value;
}

bool ConfigNode::GetBool(const std::string& key, bool defaultValue) const {
    const ConfigNode* node = GetSection(key);
    if (node == nullptr) return defaultValue;
    if (node->_value == "true" || node->_value == "1") return true;
    if (node->_value == "false" || node->_value == "0") return false;
    LogWrongKind(key, Quote(node->_value), "true or false");
    return defaultValue;
}

std::int64_t ConfigNode::GetInt(const std::string& key, std::int64_t defaultValue) const {
    const ConfigNode* node = GetSection(key);
    if (node == nullptr) return defaultValue;
    // ParseInt() throws for empty text, surrounding spaces and numbers beyond 64 bits, and all of
    // these end in the default.
    try {
        return StringUtil::ParseInt(node->_value);
    } catch (const Exception&) {
        LogWrongKind(key, Quote(node->_value), "a whole number");
        return defaultValue;
    }
}

void ConfigNode::Set(const std::string& key, const std::string& value) { GetOrCreate(key)->_value = value; }

void ConfigNode::Merge(const ConfigNode* other, bool overwrite) {
    for (const auto& [name, theirs] : other->_sections) {
        ConfigNode* mine = FindChild(name);
        const bool isNew = mine == nullptr;
        if (isNew) mine = GetOrCreate(name);
        // Even without `overwrite`, the recursion below goes on, so new settings inside an
        // existing section are still added.
        if (isNew || overwrite) mine->_value = theirs->_value;
        mine->Merge(theirs.Get(), overwrite);
    }
}

void Config::Load() {
    const std::string text = System::ReadFile(_path);
    pugi::xml_document document;
    // Trimming lets GetBool() and GetInt() accept values that stand on their own line in the file.
    const pugi::xml_parse_result result =
        document.load_buffer(text.data(), text.size(), pugi::parse_default | pugi::parse_trim_pcdata);
    if (!result) {
        throw Exception(_path + " can't be read: " + result.description() + " at character " +
                        std::to_string(result.offset));
    }
    // The lambda gets itself as an argument because it can't call itself by name. If an element is
    // repeated, both share one node, and the later text wins.
    const auto copy = [](const auto& self, const pugi::xml_node& element, ConfigNode* node) -> void {
        node->_value = element.text().get();
        for (const pugi::xml_node& child : element.children()) {
            if (child.type() == pugi::node_element) self(self, child, node->GetOrCreate(child.name()));
        }
    };
    // The old tree is dropped only after the file was parsed, so a failed Load() keeps the earlier
    // settings. Pointers from an earlier GetSection() may be invalid from here on.
    _root->_sections.clear();
    copy(copy, document.document_element(), _root.Get());
}

Ref<Config> CreateScratchConfig() { return Ref<Config>(new Config("")); }
Ref<Config> CreateXmlFileConfig(const std::string& path, int, int) { return Ref<Config>(new Config(path)); }

}  // namespace Welmo::Service
