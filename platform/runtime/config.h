// Configuration: a tree of sections and values, read from an XML file in which an element is a section and its text the
// value, without the blanks around it. It is filled before the application starts and only read afterwards.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "platform/runtime/object.h"

namespace Welmo::Service {

/// Keys may walk down: "log/maxFileSize". A value of the wrong kind logs a warning and keeps the default.
class ConfigNode : public ObjectImpl {
public:
    /// Null when there is none.
    ConfigNode* GetSection(const std::string& key) const;
    bool Has(const std::string& key) const { return GetSection(key) != nullptr; }

    std::string GetString(const std::string& key, const std::string& defaultValue = "") const;
    bool GetBool(const std::string& key, bool defaultValue) const;
    std::int64_t GetInt(const std::string& key, std::int64_t defaultValue) const;

    void Set(const std::string& key, const std::string& value);
    void Set(const std::string& key, const char* value) { Set(key, std::string(value)); }
    void Set(const std::string& key, bool value) { Set(key, std::string(value ? "true" : "false")); }
    void Set(const std::string& key, std::int64_t value) { Set(key, std::to_string(value)); }
    void Set(const std::string& key, int value) { Set(key, std::to_string(value)); }

    /// Adds the other tree's sections and values; what both have is replaced only when asked.
    void Merge(const ConfigNode* other, bool overwrite);

    /// In the order of the file.
    const std::vector<std::pair<std::string, Ref<ConfigNode>>>& GetSections() const { return _sections; }
    const std::string& GetValue() const { return _value; }

private:
    friend class Config;
    ConfigNode* Child(const std::string& name) const;
    ConfigNode* Ensure(const std::string& key);

    std::string _value;
    std::vector<std::pair<std::string, Ref<ConfigNode>>> _sections;
};

class Config : public ObjectImpl {
public:
    /// An empty path makes a configuration that has no file.
    explicit Config(std::string path) : _path(std::move(path)), _root(new ConfigNode) {}

    /// Reads the file. Throws FileIONotFoundException when it is missing, Exception when it is no valid XML.
    void Load();
    ConfigNode* GetRoot() const { return _root.Get(); }

private:
    const std::string _path;
    const Ref<ConfigNode> _root;
};

Ref<Config> CreateScratchConfig();
/// The two numbers have no effect. Nothing is read before Load.
Ref<Config> CreateXmlFileConfig(const std::string& path, int = -1, int = 0);

}  // namespace Welmo::Service
