// Arrays of plain values (Array), and arrays of data objects or references (DataArray).
#pragma once

#include <cstddef>
#include <iterator>
#include <string>
#include <vector>

#include "platform/object_framework/any.h"

namespace Ardel {

class AnyArray : public Any {
public:
    virtual std::size_t _GetCount() const = 0;
};

/// An array of plain values. It can be used like a std::vector.
template <class T>
class Array : public AnyArray, public std::vector<T> {
public:
    using std::vector<T>::vector;
    Array() = default;
    Array(const Array& other) : AnyArray(other), std::vector<T>(other) {}
    Array& operator=(const Array&) = delete;

    Type* _GetType() const override { return FindType(TypeInfoOf<T>::Get()); }
    Array* _Clone() const override { return new Array(*this); }
    bool _IsEqual(const Any* other, bool) const override {
        const std::vector<T>& mine = *this;
        return mine == *static_cast<const Array*>(other);
    }
    std::size_t _GetCount() const override { return this->size(); }
    Shape _GetShape() const override { return Shape::Array; }
    const TypeInfo& _GetTypeInfo() const override { return TypeInfoOf<T>::Get(); }
};

/// The part of DataArray that doesn't depend on the class of the items. Items may be null.
class DataArrayBase : public AnyArray {
public:
    ~DataArrayBase() override;

    std::size_t size() const { return _items.size(); }
    bool empty() const { return _items.empty(); }
    void clear() { _items.clear(); }
    void reserve(std::size_t count) { _items.reserve(count); }
    void pop_back() { _items.pop_back(); }

    Any* GetItem(std::size_t position) const { return _items[position].Get(); }
    /// Appends an item, which may be null. Throws TypeMismatchException if the item has neither the array's item type
    /// nor a type derived from it.
    void AppendItem(Welmo::Ref<Any> item);

    Type* _GetType() const override;
    bool _IsEqual(const Any* other, bool ignoreUnsetInOther) const override;
    std::size_t _GetCount() const override { return _items.size(); }
    Shape _GetShape() const override { return Shape::DataArray; }

protected:
    DataArrayBase() = default;
    /// Copies all items except references to managed objects, which both arrays share.
    DataArrayBase(const DataArrayBase& other);

    std::vector<Welmo::Ref<Any>> _items;
};

/// An array of data objects whose class is T or derived from T. DataArray<MoRef> is an array of references to managed
/// objects.
template <class T>
class DataArray : public DataArrayBase {
public:
    class Iterator {
    public:
        using iterator_category = std::random_access_iterator_tag;
        using value_type = T*;
        using difference_type = std::ptrdiff_t;
        using pointer = T* const*;
        using reference = T*;

        Iterator() = default;
        explicit Iterator(const Welmo::Ref<Any>* item) : _item(item) {}
        T* operator*() const { return static_cast<T*>(_item->Get()); }
        T* operator->() const { return **this; }
        T* operator[](std::ptrdiff_t n) const { return static_cast<T*>(_item[n].Get()); }
        Iterator& operator++() { return _item++, *this; }
        Iterator operator++(int) { return Iterator(_item++); }
        Iterator& operator--() { return _item--, *this; }
        Iterator& operator+=(std::ptrdiff_t n) { return _item += n, *this; }
        friend Iterator operator+(Iterator i, std::ptrdiff_t n) { return i += n; }
        friend std::ptrdiff_t operator-(Iterator a, Iterator b) { return a._item - b._item; }
        auto operator<=>(const Iterator&) const = default;

    private:
        const Welmo::Ref<Any>* _item = nullptr;
    };

    DataArray() = default;
    DataArray(std::initializer_list<T*> items) {
        for (T* item : items) push_back(item);
    }
    DataArray(const DataArray&) = default;
    DataArray& operator=(const DataArray&) = delete;

    T* operator[](std::size_t position) const { return static_cast<T*>(_items[position].Get()); }
    T* front() const { return (*this)[0]; }
    T* back() const { return (*this)[size() - 1]; }
    Iterator begin() const { return Iterator(_items.data()); }
    Iterator end() const { return Iterator(_items.data() + _items.size()); }
    void push_back(T* item) { _items.emplace_back(item); }
    void push_back(const Welmo::Ref<T>& item) { _items.emplace_back(item.Get()); }
    void Set(std::size_t position, T* item) { _items[position] = item; }

    DataArray* _Clone() const override { return new DataArray(*this); }
    const TypeInfo& _GetTypeInfo() const override { return TypeInfoOf<T>::Get(); }
};

/// Returns the array in `member`. If there is none, first stores a new array from `create` there. If several threads
/// call this at the same time, all get the same array.
Any* EnsureArray(Welmo::Ref<Any>& member, Any* (*create)());

/// Creates an empty array of class A. The member tables of data objects contain pointers to this function.
template <class A>
Any* CreateArray() {
    return new A;
}

/// Returns the array in `member`. If there is none, first stores an empty array there.
template <class A>
A* EnsureArray(Welmo::Ref<A>& member) {
    if (A* array = __atomic_load_n(reinterpret_cast<A**>(&member), __ATOMIC_ACQUIRE)) return array;
    return static_cast<A*>(EnsureArray(reinterpret_cast<Welmo::Ref<Any>&>(member), &CreateArray<A>));
}

}  // namespace Ardel
