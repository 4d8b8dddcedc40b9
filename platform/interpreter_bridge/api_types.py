"""Defines the base classes of the API's types in Python.

The interpreter bridge runs this script once, and creates the class of each type when it is first used. The script can
call these functions of the bridge:

- _find(name) returns the class or namespace with this name, or None if there is none.
- _interface(class_or_name) returns the class of an interface.
- _format(object) returns a readable text that describes the object in one line.
"""

from collections import namedtuple


class Named(type):
    """The metaclass of all classes and namespaces. It finds nested types by name, such as
    types.Kor.Host.ScsiLun.State."""

    def __getattr__(cls, name):
        if name.startswith("_"):
            raise AttributeError(name, name=name, obj=cls)
        full_name = name if cls is types else f"{cls.__qualname__}.{name}"
        found = _find(full_name)
        if found is None:
            raise AttributeError(f"There is no type {full_name}", name=name, obj=cls)
        return found


class DynamicData(metaclass=Named):
    """A data object. A property that isn't set is None, or 0, "" or [] if it is a mandatory number, text or array."""

    __module__ = "ardelbridge.types"
    __qualname__ = "Ardel.DynamicData"
    _defaults = {}
    _secrets = []  # the names of properties that only privileged users may read

    def __init__(self, /, **properties):
        for name, value in properties.items():
            setattr(self, name, value)

    def __getattr__(self, name):
        if name not in self._defaults:
            raise AttributeError(f"{type(self).__qualname__} has no property {name}", name=name, obj=self)
        value = self._defaults[name]
        if value is list:  # a new list for this object, so that scripts can append to it
            value = self.__dict__[name] = []
        return value

    def __setattr__(self, name, value):
        if name not in self._defaults and not name.startswith("__"):
            raise AttributeError(f"{type(self).__qualname__} has no property {name}", name=name, obj=self)
        super().__setattr__(name, value)

    def __eq__(self, other):
        if type(self) is not type(other):
            return NotImplemented
        return all(getattr(self, name) == getattr(other, name) for name in self._defaults)

    def __repr__(self):
        return _format(self)

    __str__ = __repr__  # without this, printing a fault would not show its properties


class MoRef(namedtuple("MoRef", "type id")):
    """A reference to a managed object, such as MoRef(types.Kor.Task, "task-1")."""

    __slots__ = ()

    def __new__(cls, type, id):
        return super().__new__(cls, _interface(type), id)


def make_class(name, parents, members):
    return Named(name.rpartition(".")[2], parents, {"__qualname__": name, "__module__": "ardelbridge.types"} | members)


def make_data_class(name, parent, defaults, secrets, is_fault):
    parents = (parent, Exception) if is_fault and not issubclass(parent, Exception) else (parent,)
    return make_class(name, parents, {"_defaults": parent._defaults | defaults, "_secrets": parent._secrets + secrets})


types = make_class("types", (), {"__doc__": "All types of the API, such as types.Kor.Host.ScsiDisk"})
