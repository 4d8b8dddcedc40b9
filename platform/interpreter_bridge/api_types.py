"""The API's types as scripts see them. The bridge runs this file once and makes a class for each type on first use.

It adds _find(name), the class or namespace of that name or None; _interface(what), the class of an interface given as
class or name; and _format(object), one line for people.
"""

from collections import namedtuple


class Named(type):
    """Reaches the types that are named below a namespace or type: types.Kor.Host.ScsiLun.State."""

    def __getattr__(cls, name):
        if name.startswith("_"):
            raise AttributeError(name, name=name, obj=cls)
        full_name = name if cls is types else f"{cls.__qualname__}.{name}"
        found = _find(full_name)
        if found is None:
            raise AttributeError(f"There is no type {full_name}", name=name, obj=cls)
        return found


class DynamicData(metaclass=Named):
    """A data object. An optional property that is not set reads as None, a mandatory one as its empty value."""

    __module__ = "ardelbridge.types"
    __qualname__ = "Ardel.DynamicData"
    _defaults = {}
    _secrets = []  # the names of what not everybody may see

    def __init__(self, /, **properties):
        for name, value in properties.items():
            setattr(self, name, value)

    def __getattr__(self, name):
        if name not in self._defaults:
            raise AttributeError(f"{type(self).__qualname__} has no property {name}", name=name, obj=self)
        value = self._defaults[name]
        if value is list:  # the object's own, so that it can be appended to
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

    __str__ = __repr__  # otherwise a fault would print as an exception without arguments


class MoRef(namedtuple("MoRef", "type id")):
    """Names a managed object: MoRef(types.Kor.Task, "task-1")."""

    __slots__ = ()

    def __new__(cls, type, id):
        return super().__new__(cls, _interface(type), id)


def make_class(name, parents, members):
    return Named(name.rpartition(".")[2], parents, {"__qualname__": name, "__module__": "ardelbridge.types"} | members)


def make_data_class(name, parent, defaults, secrets, is_fault):
    parents = (parent, Exception) if is_fault and not issubclass(parent, Exception) else (parent,)
    return make_class(name, parents, {"_defaults": parent._defaults | defaults, "_secrets": parent._secrets + secrets})


types = make_class("types", (), {"__doc__": "All types of the API: types.Kor.Host.ScsiDisk(canonicalName=\"naa.1\")"})
