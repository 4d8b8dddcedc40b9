// Reference-counted objects, and smart pointers to them.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <type_traits>
#include <utility>

namespace Welmo {

/// The interface of all reference-counted objects. Classes derive from it virtually.
class Object {
public:
    virtual void IncRef() const = 0;
    /// Releases a reference. Destroys the object if this was the last one.
    virtual void DecRef() const = 0;
    virtual std::string ToString() const = 0;
    virtual std::int32_t GetRefCount() const = 0;

protected:
    virtual ~Object() = default;
};

/// Implements reference counting. The count starts at 0, so the first Ref makes it 1. The count of a copy starts at 0,
/// too.
class ObjectImpl : public virtual Object {
public:
    ObjectImpl() = default;
    ObjectImpl(const ObjectImpl&) : Object() {}
    ObjectImpl& operator=(const ObjectImpl&) { return *this; }

    void IncRef() const override { _references.fetch_add(1, std::memory_order_relaxed); }
    void DecRef() const override {
        if (_references.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
    }
    /// Returns the name of the class and the object's address. Classes override this if they have a better description.
    std::string ToString() const override;
    std::int32_t GetRefCount() const override { return _references.load(std::memory_order_relaxed); }

protected:
    ~ObjectImpl() override = default;

private:
    mutable std::atomic<std::int32_t> _references{0};
};

/// A base class for small reference-counted values that exist in large numbers. It is faster than ObjectImpl: its
/// functions aren't virtual, and they avoid atomic arithmetic for an object's first and last reference, when no other
/// thread can see the object.
///
/// In memory, the pointer to the virtual table comes first, then the count.
class Counted {
public:
    void IncRef() const {
        if (GetRefCount() == 0) {
            _references.store(1, std::memory_order_relaxed);
        } else {
            _references.fetch_add(1, std::memory_order_relaxed);
        }
    }
    void DecRef() const {
        if (_references.load(std::memory_order_acquire) == 1 ||
            _references.fetch_sub(1, std::memory_order_acq_rel) == 1) {
            delete this;
        }
    }
    std::int32_t GetRefCount() const { return _references.load(std::memory_order_relaxed); }

protected:
    Counted() = default;
    Counted(const Counted&) {}
    Counted& operator=(const Counted&) { return *this; }
    virtual ~Counted() = default;

private:
    mutable std::atomic<std::int32_t> _references{0};
};

/// A smart pointer to a reference-counted object. May be null.
template <class T>
class Ref {
public:
    using element_type = T;

    Ref() = default;
    Ref(std::nullptr_t) {}              // NOLINT(google-explicit-constructor)
    Ref(T* object) : _object(object) {  // NOLINT(google-explicit-constructor)
        if (_object != nullptr) _object->IncRef();
    }
    Ref(const Ref& other) : Ref(other._object) {}
    Ref(Ref&& other) noexcept : _object(std::exchange(other._object, nullptr)) {}
    template <class U>
        requires std::is_convertible_v<U*, T*>
    Ref(const Ref<U>& other) : Ref(static_cast<T*>(other.Get())) {}  // NOLINT(google-explicit-constructor)
    template <class U>
        requires std::is_convertible_v<U*, T*>
    Ref(Ref<U>&& other) noexcept  // NOLINT(google-explicit-constructor)
        : _object(std::exchange(other._object, nullptr)) {}
    ~Ref() {
        if (_object != nullptr) _object->DecRef();
    }

    /// References the new object before it releases the old one, because the old one may own the new one.
    Ref& operator=(const Ref& other) {  // NOLINT(bugprone-unhandled-self-assignment)
        Ref(other).Swap(*this);
        return *this;
    }
    Ref& operator=(Ref&& other) noexcept {
        Ref(std::move(other)).Swap(*this);
        return *this;
    }

    T* Get() const { return _object; }
    T* operator->() const { return _object; }
    T& operator*() const { return *_object; }
    explicit operator bool() const { return _object != nullptr; }
    void Swap(Ref& other) noexcept { std::swap(_object, other._object); }

    template <class U>
    bool operator==(const Ref<U>& other) const {
        return _object == other.Get();
    }
    bool operator==(const T* object) const { return _object == object; }
    bool operator==(std::nullptr_t) const { return _object == nullptr; }

private:
    template <class U>
    friend class Ref;
    T* _object = nullptr;
};

/// A pointer that several threads can set and read without a lock. It keeps a reference to its object until Take() is
/// called or this pointer is destroyed.
template <class T>
class AtomicRef {
public:
    AtomicRef() = default;
    AtomicRef(const AtomicRef&) = delete;
    AtomicRef& operator=(const AtomicRef&) = delete;
    ~AtomicRef() { Take(); }

    T* Get() const { return _object.load(std::memory_order_acquire); }
    /// Stores `object` if no object is stored yet. Returns the object that is stored afterward. If another thread was
    /// faster, this is that thread's object, and `object` is released.
    T* InstallIfEmpty(T* object) {
        Ref<T> offered(object);
        T* held = nullptr;
        if (!_object.compare_exchange_strong(held, object, std::memory_order_acq_rel)) return held;
        if (object != nullptr) object->IncRef();  // the reference that this pointer keeps
        return object;
    }
    /// Returns the stored object, and makes this pointer null. Plain pointers that Get() has returned may become
    /// invalid.
    Ref<T> Take() {
        T* object = _object.exchange(nullptr, std::memory_order_acq_rel);
        Ref<T> taken(object);
        if (object != nullptr) object->DecRef();
        return taken;
    }

private:
    std::atomic<T*> _object{nullptr};
};

/// A very small lock, for a few lines that read or change a single member. Those lines must not call functions that may
/// block or use the same lock.
class AtomicGuard {
public:
    using Slot = std::atomic_flag;
    explicit AtomicGuard(Slot& slot) : _slot(slot) {
        while (_slot.test_and_set(std::memory_order_acquire)) _slot.wait(true, std::memory_order_relaxed);
    }
    ~AtomicGuard() {
        _slot.clear(std::memory_order_release);
        _slot.notify_one();
    }
    AtomicGuard(const AtomicGuard&) = delete;
    AtomicGuard& operator=(const AtomicGuard&) = delete;

private:
    Slot& _slot;
};

}  // namespace Welmo

template <class T>
struct std::hash<Welmo::Ref<T>> {
    std::size_t operator()(const Welmo::Ref<T>& ref) const { return std::hash<T*>()(ref.Get()); }
};
