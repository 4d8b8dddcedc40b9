/*
 * Implements the test object's methods so that a caller can tell from the results which arguments
 * arrived. The two Take methods pass their arguments to Join(), which picks a Print() overload for
 * each one by its static type. The remaining methods build small objects, run a callback or throw.
 */
#include "platform/object_framework/testing/painter.h"

#include <sstream>

#include "platform/object_framework/text.h"

namespace Sample {

namespace {

void Print(std::ostream& out, const std::string& value) { out << value; }
void Print(std::ostream& out, bool value) { out << (value ? "true" : "false"); }
void Print(std::ostream& out, const Welmo::System::DateTime& value) { out << value.ToString(); }
void Print(std::ostream& out, const Ardel::Binary& value) { out << std::string(value.begin(), value.end()); }
// Pointers to objects and arrays come here too, because C++ prefers a conversion to a base class
// pointer over one to bool. A null pointer gives "<null>".
void Print(std::ostream& out, const Ardel::Any* value) { out << Ardel::FormatValue(value, true); }
template <class Number>
    requires std::is_arithmetic_v<Number>
void Print(std::ostream& out, Number value) {
    out << value;
}
// The Print() overloads for the content must be declared above this template, or it wouldn't find
// those for built-in types.
template <class T>
void Print(std::ostream& out, const Welmo::Optional<T>& value) {
    if (value.IsSet()) {
        Print(out, value.GetValue());
    } else {
        out << "-";
    }
}

// The fold runs from left to right, so the text keeps the argument order. Join(5, true) returns
// "5|true|".
template <class... Values>
std::string Join(const Values&... values) {
    std::ostringstream out;
    ((Print(out, values), out << "|"), ...);
    return out.str();
}

}  // namespace

void PainterImpl::GetOwner(Welmo::Ref<Tag>& result) {
    result = new Tag;
    result->key = "owner";
}

void PainterImpl::GetFriends(Welmo::Ref<Ardel::DataArray<Ardel::MoRef>>& result) {
    result = new Ardel::DataArray<Ardel::MoRef>({_GetRef()});
}

std::string PainterImpl::GetName() { return _GetRef()->GetId(); }

std::string PainterImpl::TakePlain(const std::string& text, const Welmo::Optional<std::string>& optionalText, bool flag,
                                   const Welmo::Optional<bool>& optionalFlag, int number,
                                   const Welmo::Optional<int>& optionalNumber, long bigNumber,
                                   const Welmo::Optional<long>& optionalBigNumber, float fraction,
                                   const Welmo::Optional<float>& optionalFraction, const Welmo::System::DateTime& time,
                                   const Welmo::Optional<Welmo::System::DateTime>& optionalTime,
                                   const Ardel::Binary& bytes, const Welmo::Optional<Ardel::Binary>& optionalBytes) {
    // An unset optional becomes "-", so "a", unset, true, unset gives a text that starts with
    // "a|-|true|-|".
    return Join(text, optionalText, flag, optionalFlag, number, optionalNumber, bigNumber, optionalBigNumber, fraction,
                optionalFraction, time, optionalTime, bytes, optionalBytes);
}

std::string PainterImpl::TakeObjects(Tag* tag, Tag* optionalTag, Ardel::Any* anything, Ardel::MoRef* object,
                                     Ardel::MoRef* optionalObject, Ardel::Array<std::string>* texts,
                                     Ardel::Array<int>* numbers, Ardel::DataArray<Tag>* tags,
                                     Ardel::DataArray<Ardel::MoRef>* objects) {
    // Optional objects are plain pointers here, so a missing one appears as "<null>" and not as
    // "-".
    return Join(tag, optionalTag, anything, object, optionalObject, texts, numbers, tags, objects);
}

void PainterImpl::ReturnNothing() {
    // Calling an empty std::function would throw std::bad_function_call.
    if (work) work();
}

void PainterImpl::Paint(const std::string& color, Welmo::Ref<Ardel::MoRef>& result) {
    // The reference has this object's own type. For "red", its id is "task-red".
    result = Ardel::MakeMoRef(_GetType(), "task-" + color);
}

void PainterImpl::Fail(Ardel::MethodFault* fault) {
    // With or without a fault, this method never returns normally.
    if (fault != nullptr) fault->Raise();
    throw Welmo::InvalidStateException("No paint left");
}

}  // namespace Sample
