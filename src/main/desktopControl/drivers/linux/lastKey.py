"""
Prints when a key was last pressed or released, in milliseconds since 1970: on a keyboard that somebody can touch, and on
any, with the one by which programs type. Somebody may type by such a program, from afar.
"""
import ctypes
import sys
import time

ALL_KEYBOARDS = 3  # the number of the device that joins them is the same everywhere
KEYBOARD = 4

x11, sync, devices = (ctypes.CDLL(name) for name in ("libX11.so.6", "libXext.so.6", "libXi.so.6"))


class Value(ctypes.Structure):
    _fields_ = [("high", ctypes.c_int), ("low", ctypes.c_uint)]


class Counter(ctypes.Structure):
    _fields_ = [("name", ctypes.c_char_p), ("id", ctypes.c_ulong), ("resolution", Value)]


class Device(ctypes.Structure):
    _fields_ = [("number", ctypes.c_int), ("name", ctypes.c_char_p), ("kind", ctypes.c_int)]
    _fields_ += [("others", ctypes.c_int * 3), ("classes", ctypes.c_void_p)]


x11.XOpenDisplay.restype = ctypes.c_void_p
sync.XSyncListSystemCounters.restype = ctypes.POINTER(Counter)
devices.XIQueryDevice.restype = ctypes.POINTER(Device)
display = ctypes.c_void_p(x11.XOpenDisplay(None) or sys.exit("no display"))
count = ctypes.c_int()
found = devices.XIQueryDevice(display, 0, ctypes.byref(count))[: count.value]
touched = [one.number for one in found if one.kind == KEYBOARD and b"XTEST" not in one.name]
sync.XSyncInitialize(display, ctypes.byref(count), ctypes.byref(count))
counters = {one.name: one.id for one in sync.XSyncListSystemCounters(display, ctypes.byref(count))[: count.value]}
now = int(time.time() * 1000)  # here, as the start of this program can take long on a busy machine


def last_key(keyboard):
    value = Value()
    counter = counters.get(b"DEVICEIDLETIME %d" % keyboard) or sys.exit("no such counter")
    sync.XSyncQueryCounter(display, ctypes.c_ulong(counter), ctypes.byref(value))
    return now - (value.high << 32) - value.low


print(max(map(last_key, touched), default=0), last_key(ALL_KEYBOARDS))
