"""Prints when a key was last pressed or released, on whatever keyboard, in milliseconds since 1970."""
import ctypes
import sys
import time

ALL_KEYBOARDS = b"DEVICEIDLETIME 3"  # the number of the device that joins them is the same everywhere

x11 = ctypes.CDLL("libX11.so.6")
sync = ctypes.CDLL("libXext.so.6")


class Value(ctypes.Structure):
    _fields_ = [("high", ctypes.c_int), ("low", ctypes.c_uint)]


class Counter(ctypes.Structure):
    _fields_ = [("name", ctypes.c_char_p), ("id", ctypes.c_ulong), ("resolution", Value)]


x11.XOpenDisplay.restype = ctypes.c_void_p
sync.XSyncListSystemCounters.restype = ctypes.POINTER(Counter)
display = ctypes.c_void_p(x11.XOpenDisplay(None) or sys.exit("no display"))
number = ctypes.c_int()
sync.XSyncInitialize(display, ctypes.byref(number), ctypes.byref(number))
counters = sync.XSyncListSystemCounters(display, ctypes.byref(number))
found = next((one.id for one in counters[: number.value] if one.name == ALL_KEYBOARDS), None)
value = Value()
now = time.time() * 1000  # here, as the start of this program can take long on a busy machine
sync.XSyncQueryCounter(display, ctypes.c_ulong(found or sys.exit("no such counter")), ctypes.byref(value))
print(int(now) - (value.high << 32) - value.low)
