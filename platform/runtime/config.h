// The configuration: a tree of sections and values, usually read from an XML file. Each XML element is a section, and
// its text is the section's value, without the white space around it. The tree is filled before the application starts,
// and only read after that.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "platform/runtime/object.h"

namespace Welmo::Service {

/// A section of the configuration. A key can lead through several levels, such as "log/maxFileSize". If a value has the
/// wrong type, the functions log a warning and return the default.
class ConfigNode : public ObjectImpl {
public:
    /// Returns null if the section doesn't exist.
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

    /// Adds all sections and values of `other`. If both trees contain the same section, its value is replaced only if
    /// `overwrite` is true.
    void Merge(const ConfigNode* other, bool overwrite);

    /// Returns the sections directly below this one, in the order of the file.
    const std::vector<std::pair<std::string, Ref<ConfigNode>>>& GetSections() const { return _sections; }
    const std::string& GetValue() const { return _value; }

private:
    friend class Config;
    ConfigNode* FindChild(const std::string& name) const;
    ConfigNode* GetOrCreate(const std::string& key);

    std::string _value;
    std::vector<std::pair<std::string, Ref<ConfigNode>>> _sections;
};

class Config : public ObjectImpl {
public:
    /// An empty `path` means that the configuration has no file.
    explicit Config(std::string path) : _path(std::move(path)), _root(new ConfigNode) {}

    /// Reads the file. Throws FileIONotFoundException if it doesn't exist, and Exception if it isn't valid XML.
    void Load();
    ConfigNode* GetRoot() const { return _root.Get(); }

private:
    const std::string _path;
    const Ref<ConfigNode> _root;
};

Ref<Config> CreateScratchConfig();
/// Creates a configuration that Load() will read from an XML file. The two numbers have no effect.
Ref<Config> CreateXmlFileConfig(const std::string& path, int = -1, int = 0);

}  // namespace Welmo::Service
