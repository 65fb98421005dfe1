"""
Types a text, which comes with the numbers of windows as JSON on standard input, and prints how many letters it typed. Where
xdotool's library is missing, it prints the names of their keys for xdotool itself. Letters that the keyboard lacks are put
on its unused keys, and stay there: a program looks up a key only when it reads it, which may be long after it was pressed.
Where there are not enough keys, only the first letters are typed.
"""
import ctypes
import json
import sys
import time

FIRST_KEY, LAST_KEY = 10, 255  # xdotool takes the numbers below for digits
MARK = 0x100E5F0  # a letter that nobody uses: what Shift gives on a key of ours
PATIENCE_SECONDS = 8
CLIENT_MESSAGE = 33
CHILD_CHANGES = 1 << 19
PROGRAM_BITS = 21  # of a window's number: X gives each program a range
LETTER_SECONDS = 0.01
POINTER_ROOT = 1  # in place of a window: keys go to the one below the pointer
PARENTS = 0
ALL_KEYBOARDS = 0x100
HELD = 7  # where the state of a keyboard tells of the modifiers that are down

x11 = ctypes.CDLL("libX11.so.6")
xkb = ctypes.CDLL("libxkbcommon.so.0")
x11.XOpenDisplay.restype = x11.XDefaultRootWindow.restype = x11.XInternAtom.restype = ctypes.c_ulong
x11.XKeysymToString.restype = ctypes.c_char_p
x11.XGetKeyboardMapping.restype = ctypes.POINTER(ctypes.c_ulong)
display = ctypes.c_void_p(x11.XOpenDisplay(None) or sys.exit("no display"))


class Message(ctypes.Structure):
    _fields_ = [
        ("kind", ctypes.c_int),
        ("serial", ctypes.c_ulong),
        ("is_sent", ctypes.c_int),
        ("display", ctypes.c_void_p),
        ("window", ctypes.c_ulong),
        ("type", ctypes.c_ulong),
        ("format", ctypes.c_int),
        ("data", ctypes.c_long * 5),
        ("rest", ctypes.c_long * 12),
    ]


def atom(name):
    return x11.XInternAtom(display, name, False)


def answers_questions(window):
    protocols, count = ctypes.POINTER(ctypes.c_ulong)(), ctypes.c_int()
    x11.XGetWMProtocols(display, ctypes.c_ulong(window), ctypes.byref(protocols), ctypes.byref(count))
    return atom(b"_NET_WM_PING") in protocols[: count.value]


def wait_until_read(window):
    """A program answers this question after all the keys that were pressed before it."""
    root = ctypes.c_ulong(x11.XDefaultRootWindow(display))
    x11.XSelectInput(display, root, ctypes.c_long(CHILD_CHANGES))
    now = int(time.time()) & 0x7FFFFFFF
    data = (ctypes.c_long * 5)(atom(b"_NET_WM_PING"), now, window)
    question = Message(CLIENT_MESSAGE, window=window, type=atom(b"WM_PROTOCOLS"), format=32, data=data)
    x11.XSendEvent(display, ctypes.c_ulong(window), False, ctypes.c_long(0), ctypes.byref(question))
    x11.XFlush(display)
    end = time.monotonic() + PATIENCE_SECONDS
    answer = Message()
    while time.monotonic() < end:
        while x11.XPending(display):
            x11.XNextEvent(display, ctypes.byref(answer))
            if answer.kind == CLIENT_MESSAGE and list(answer.data[:3]) == list(data[:3]):
                return
        time.sleep(0.01)
    if answers_questions(window):
        sys.exit(f"The program is busy: it has read nothing for {PATIENCE_SECONDS} seconds.")


def put(key, *keysyms):
    x11.XChangeKeyboardMapping(display, key, len(keysyms), (ctypes.c_ulong * len(keysyms))(*keysyms), 1)


def read_keys():
    width = ctypes.c_int()
    count = LAST_KEY - FIRST_KEY + 1
    keysyms = x11.XGetKeyboardMapping(display, ctypes.c_ubyte(FIRST_KEY), count, ctypes.byref(width))
    return {FIRST_KEY + at: keysyms[at * width.value : (at + 1) * width.value] for at in range(count)}


def name_keys(text, window):
    keys = read_keys()
    own = {row[0]: key for key, row in keys.items() if row[1] == MARK}
    known = {keysym for row in keys.values() for keysym in row}
    free = [key for key, row in keys.items() if not any(row)]
    names = []
    for letter in text:
        keysym = xkb.xkb_utf32_to_keysym(ord(letter))
        name = (x11.XKeysymToString(ctypes.c_ulong(keysym)) or b"").decode()
        if not name:
            sys.exit(f"No key can type the character U+{ord(letter):04X}.")
        if keysym not in known:
            if not free and names:
                break
            if not free:
                wait_until_read(window)
                known.difference_update(own)
                free, own = list(own.values()), {}
            if not free:
                sys.exit(f'The keyboard lacks the letter "{letter}", and has no unused key for it.')
            own[keysym] = free.pop()
            known.add(keysym)
            put(own[keysym], keysym, MARK)
        # xdotool presses Shift by itself only for the capitals of ASCII.
        names.append(f"shift+{name}" if letter.isupper() and ord(letter) > 127 and keysym not in own else name)
    x11.XSync(display, False)
    return names


def gets_keys(xdo, keyboard, window):
    """
    The window manager names another window as active only after that one has got the focus. The focus may lie deep inside a
    window, even in a part that another program shows there, or in a menu, which is none of the manager's windows.
    """
    focus, _, holder, active = ctypes.c_ulong(), ctypes.c_int(), ctypes.c_ulong(), ctypes.c_ulong()
    x11.XGetInputFocus(display, ctypes.byref(focus), ctypes.byref(_))
    if focus.value > POINTER_ROOT:
        xdo.xdo_find_window_client(keyboard, focus, ctypes.byref(holder), PARENTS)
    if window and holder.value:
        return holder.value == window
    xdo.xdo_get_active_window(keyboard, ctypes.byref(active))
    return active.value == window and (not window or focus.value >> PROGRAM_BITS in (0, window >> PROGRAM_BITS))


def holds_modifier():
    state = (ctypes.c_ubyte * 64)()
    x11.XkbGetState(display, ALL_KEYBOARDS, state)
    return state[HELD] != 0


def press(xdo, names, into):
    """
    Stops when another window would get the keys, and waits while the person holds Ctrl, Alt or Shift: with it, our letters
    would be commands. During a look and the press after it, X serves nobody else: the person who turns to their own window
    just then would find our letter there. The release is in it, too: window managers keep X busy after each change of the
    keyboard, and a key that stays down meanwhile repeats its letter.
    """
    keyboard = ctypes.c_void_p(xdo.xdo_new_with_opened_display(display, None, False))
    end = time.monotonic() + PATIENCE_SECONDS
    typed = 0
    while typed < len(names):
        x11.XGrabServer(display)
        is_ours = into is None or gets_keys(xdo, keyboard, into)
        is_held = holds_modifier()
        if is_ours and not is_held:
            xdo.xdo_send_keysequence_window(keyboard, ctypes.c_ulong(0), names[typed].encode(), 0)
            typed += 1
        x11.XUngrabServer(display)
        x11.XFlush(display)
        if not is_ours or (is_held and time.monotonic() > end):
            return typed, not is_ours
        time.sleep(LETTER_SECONDS)
    return typed, False


request = json.load(sys.stdin)
names = name_keys(request["text"], request["window"])
try:
    xdo = ctypes.CDLL("libxdo.so.3")
    xdo.xdo_new_with_opened_display.restype = ctypes.c_void_p
except OSError:
    print(json.dumps({"keys": names}))
else:
    typed, is_elsewhere = press(xdo, names, request.get("into"))
    print(json.dumps({"typed": typed, "isElsewhere": is_elsewhere}))
