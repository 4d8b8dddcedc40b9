#include "platform/object_framework/privileges.h"

#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <array>

#include "platform/object_framework/activation.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/call_text.h"
#include "platform/object_framework/calls.h"
#include "platform/runtime/application.h"

namespace Ardel {

namespace {

/// Removes the first name from a list of names that are separated by spaces, and returns it. Returns an empty name if
/// the list is empty.
std::string_view TakeName(std::string_view& list) {
    list.remove_prefix(std::min(list.find_first_not_of(' '), list.size()));
    const std::string_view name = list.substr(0, list.find(' '));
    list.remove_prefix(name.size());
    return name;
}

bool Includes(std::string_view held, std::string_view wanted) {
    for (std::string_view name = TakeName(held); !name.empty(); name = TakeName(held)) {
        if (name == wanted || name == "*") return true;
    }
    return false;
}

/// Stores the user's privileges in `held`. Returns false if the user is unknown.
bool FindPrivileges(const std::string& user, std::string& held) {
    held.assign(1, '*');
    if (user == GetProcessUser()) return true;
    const auto users = Welmo::Service::GetApp()->GetConfig()->GetRoot()->GetSection("security/users");
    if (users == nullptr) return user == "root" || user == "pexamgmtd";
    // An empty name would match the section itself, and a name with a slash could match an entry of another section.
    if (user.empty() || user.find('/') != std::string::npos || !users->Has(user)) return false;
    held = users->GetString(user, "");
    return true;
}

bool IsUserAllowed(const std::string& user, std::string_view needed) {
    std::string held;
    return needed == "System.Anonymous" || (FindPrivileges(user, held) && AreGranted(held, needed));
}

}  // namespace

bool AreGranted(std::string_view held, std::string_view needed) {
    for (std::string_view name = TakeName(needed); !name.empty(); name = TakeName(needed)) {
        if (name == "System.Anonymous" || name == "System.View" || name == "System.Read") continue;
        // "dynamic" means that the required privileges depend on the arguments of the call. Only users with all
        // privileges are certain to have them.
        if (!Includes(held, name == "dynamic" ? "*" : name)) return false;
    }
    return true;
}

void CheckPrivilege(const std::string& user, const char* needed) {
    const std::string names = needed != nullptr ? needed : "";
    if (!IsUserAllowed(user, names)) ThrowAccessDenied(names);
}

bool IsGrantedToCaller(const std::string& needed) {
    const Activation* activation = GetCurrentActivation();
    if (activation == nullptr) return true;
    const Welmo::Ref<Any> user = activation->GetRequestContext()->Get(kRealUser);
    return user && IsUserAllowed(Unbox<std::string>(user.Get()), needed);
}

const std::string& GetProcessUser() {
    static const std::string user = [] {
        std::array<char, 4096> buffer{};
        passwd entry{};
        passwd* found = nullptr;
        ::getpwuid_r(::geteuid(), &entry, buffer.data(), buffer.size(), &found);
        return found != nullptr ? found->pw_name : std::to_string(::geteuid());
    }();
    return user;
}

}  // namespace Ardel
