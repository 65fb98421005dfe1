"""
Prints when the person last pressed or released a key, in milliseconds since 1970. Keys come from a keyboard that somebody
can touch, or from the one by which programs type: somebody may type by such a program, from afar. The first argument tells
when we did so last. With a pause and a command after it, nothing is printed when they have paused for so long: the command
is run at once, before their next key.
"""
import ctypes
import os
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


own_key_at, command = int(sys.argv[1]), sys.argv[3:]
by_anyone = last_key(ALL_KEYBOARDS)
typed_at = max([by_anyone if by_anyone > own_key_at else 0, *map(last_key, touched)])
if command and now - typed_at >= int(sys.argv[2]):
    os.execvp(command[0], command)
print(typed_at)
