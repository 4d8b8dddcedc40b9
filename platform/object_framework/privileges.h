// Checks whether users have the privileges that a call requires.
#pragma once

#include <string>
#include <string_view>

namespace Ardel {

/// Returns true if the privileges `held` include the privileges `needed`. Both are lists of names, separated by spaces.
/// "*" in `held` means all privileges. Every user has "System.View" and "System.Read".
bool AreGranted(std::string_view held, std::string_view needed);

/// Throws AccessDenied unless the user has the privileges `needed`. If `needed` is null, every known user is allowed.
/// The configuration contains the privileges of each user. The user who runs this process has all privileges.
void CheckPrivilege(const std::string& user, const char* needed);

/// Returns true if the client whose call this thread is handling has the privileges `needed`. Also returns true if the
/// thread isn't handling a call.
bool IsGrantedToCaller(const std::string& needed);

/// Returns the name of the user who runs this process.
const std::string& GetProcessUser();

}  // namespace Ardel
