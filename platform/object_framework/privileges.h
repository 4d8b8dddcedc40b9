// What users may do.
#pragma once

#include <string>
#include <string_view>

namespace Ardel {

/// True when a user who holds these privileges may do what needs those. Both list names, separated by blanks; holding
/// "*" is holding all. "System.View" and "System.Read" are open to every user.
bool AreGranted(std::string_view held, std::string_view needed);

/// Raises AccessDenied unless the user has what is needed; null for nothing but a known user. The configuration grants
/// it, and the process's own user has all.
void CheckPrivilege(const std::string& user, const char* needed);

/// Whether that may be done for whoever called the object that this thread works for. Outside of calls it may.
bool IsGrantedToCaller(const std::string& needed);

/// The user as whom this process runs.
const std::string& GetProcessUser();

}  // namespace Ardel
