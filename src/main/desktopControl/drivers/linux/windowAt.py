"""Prints the number of the uppermost window at a point of the screen. xdotool tells none of menus and notices."""
import ctypes
import sys

x11 = ctypes.CDLL("libX11.so.6")
x11.XOpenDisplay.restype = x11.XDefaultRootWindow.restype = ctypes.c_ulong
display = ctypes.c_void_p(x11.XOpenDisplay(None) or sys.exit("no display"))
root = ctypes.c_ulong(x11.XDefaultRootWindow(display))
x, y = ctypes.c_int(), ctypes.c_int()
window = ctypes.c_ulong()
point = map(int, sys.argv[1:])
x11.XTranslateCoordinates(display, root, root, *point, ctypes.byref(x), ctypes.byref(y), ctypes.byref(window))
print(window.value)
