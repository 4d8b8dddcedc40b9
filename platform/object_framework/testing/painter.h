// A managed object for tests. Most of its methods return their argument.
#pragma once

#include <functional>
#include <string>

#include "platform/object_framework/managed_object_impl.h"
#include "platform/object_framework/testing/sample.h"

namespace Sample {

// Implements the Painter interface on top of ManagedObjectImpl, which receives the object's id.
// The Return methods hand back what they were given, so a test can compare the result with the
// value that it sent. Plain values are returned directly, while objects and arrays are passed back
// through a Ref parameter.
class PainterImpl : public Painter, public Ardel::ManagedObjectImpl {
public:
    // The callback `work` starts empty, so ReturnNothing() does nothing until a test sets it.
    explicit PainterImpl(const std::string& id) : ManagedObjectImpl(id) {}

    /// ReturnNothing() calls this function.
    std::function<void()> work;

    // Creates a new Tag with the key "owner" on each call, so two calls don't share a result.
    void GetOwner(Welmo::Ref<Tag>& result) override;
    // The array has one item, which is this object's own reference.
    void GetFriends(Welmo::Ref<Ardel::DataArray<Ardel::MoRef>>& result) override;
    // The name isn't stored separately. It is the id in this object's own reference.
    std::string GetName() override;
    /// Returns all arguments as one text, with "|" after each.
    std::string TakePlain(const std::string& text, const Welmo::Optional<std::string>& optionalText, bool flag,
                          const Welmo::Optional<bool>& optionalFlag, int number,
                          const Welmo::Optional<int>& optionalNumber, long bigNumber,
                          const Welmo::Optional<long>& optionalBigNumber, float fraction,
                          const Welmo::Optional<float>& optionalFraction, const Welmo::System::DateTime& time,
                          const Welmo::Optional<Welmo::System::DateTime>& optionalTime, const Ardel::Binary& bytes,
                          const Welmo::Optional<Ardel::Binary>& optionalBytes) override;
    // Returns the arguments as one text in the order of the parameters, with "|" after each. Unset
    // properties of the objects are left out.
    std::string TakeObjects(Tag* tag, Tag* optionalTag, Ardel::Any* anything, Ardel::MoRef* object,
                            Ardel::MoRef* optionalObject, Ardel::Array<std::string>* texts, Ardel::Array<int>* numbers,
                            Ardel::DataArray<Tag>* tags, Ardel::DataArray<Ardel::MoRef>* objects) override;
    // Runs `work` before it returns, on the caller's thread. An exception from `work` reaches the
    // caller.
    void ReturnNothing() override;
    std::string ReturnText(const std::string& text) override { return text; }
    // An unset value stays unset and doesn't turn into an empty string.
    Welmo::Optional<std::string> ReturnOptionalText(const Welmo::Optional<std::string>& text) override { return text; }
    bool ReturnFlag(bool flag) override { return flag; }
    Welmo::Optional<bool> ReturnOptionalFlag(const Welmo::Optional<bool>& flag) override { return flag; }
    int ReturnNumber(int number) override { return number; }
    long ReturnBigNumber(long number) override { return number; }
    Welmo::Optional<long> ReturnOptionalBigNumber(const Welmo::Optional<long>& number) override { return number; }
    Welmo::System::DateTime ReturnTime(const Welmo::System::DateTime& time) override { return time; }
    // The result refers to the argument itself, so no new object is created here. The same holds
    // for the other methods with a Ref result below, up to ReturnEverything().
    void ReturnAnything(Ardel::Any* anything, Welmo::Ref<Ardel::Any>& result) override { result = anything; }
    void ReturnTag(Tag* tag, Welmo::Ref<Tag>& result) override { result = tag; }
    void ReturnObject(Ardel::MoRef* object, Welmo::Ref<Ardel::MoRef>& result) override { result = object; }
    void ReturnTexts(Ardel::Array<std::string>* texts, Welmo::Ref<Ardel::Array<std::string>>& result) override {
        result = texts;
    }
    void ReturnNumbers(Ardel::Array<int>* numbers, Welmo::Ref<Ardel::Array<int>>& result) override { result = numbers; }
    void ReturnTags(Ardel::DataArray<Tag>* tags, Welmo::Ref<Ardel::DataArray<Tag>>& result) override { result = tags; }
    void ReturnObjects(Ardel::DataArray<Ardel::MoRef>* objects,
                       Welmo::Ref<Ardel::DataArray<Ardel::MoRef>>& result) override {
        result = objects;
    }
    void ReturnEverything(Everything* everything, Welmo::Ref<Everything>& result) override { result = everything; }
    /// Returns a reference to a task that doesn't exist. Its id contains the color.
    void Paint(const std::string& color, Welmo::Ref<Ardel::MoRef>& result) override;
    // Raises the given fault. If it is null, an InvalidStateException is thrown instead, so a
    // caller can test both kinds of error.
    void Fail(Ardel::MethodFault* fault) override;
};

}  // namespace Sample
