"""
Lists the controls of windows, and tells whether a typed text has arrived there. Each line on standard input asks for one, as
JSON: a number, what to do, the title of the window and its process. Without a title, it is the active window.
It stays while a program runs that it has looked into: LibreOffice crashes when it has closed a document while nobody was
there who looks, and then somebody comes.
"""
import difflib
import json
import os
import signal
import sys
import time


def tell(**message):
    print(json.dumps(message), flush=True)


try:
    import gi

    gi.require_version("Atspi", "2.0")
    from gi.repository import Atspi, GLib
except (ImportError, ValueError) as error:
    tell(event="fatal", message=str(error))  # the driver says what to install
    sys.exit()

MAX_DEPTH = 14
CONTROLS_SECONDS = 6
ROWS_SECONDS = 2
STUCK_SECONDS = 15
TURN_LOOKS, TURN_SECONDS = 5, 0.1
FIELD_SECONDS = 1
STILL_SECONDS = 0.4  # a program that takes no letter for so long has taken all
BUSY_MS = 5000
SHOWING, SENSITIVE, ACTIVE = Atspi.StateType.SHOWING, Atspi.StateType.SENSITIVE, Atspi.StateType.ACTIVE
FOCUSED, EDITABLE = Atspi.StateType.FOCUSED, Atspi.StateType.EDITABLE
# They hold any number of rows, and call those showing that are scrolled out of view.
LISTS = {"list", "list box", "table", "tree", "tree table"}
# Without a name they only hold others, and would take the place of controls.
HOLDERS = {"filler", "panel", "scroll pane", "separator", "split pane", "viewport"}


class Refusal(Exception):
    """Its text is read by an agent."""


def program_of(node):
    try:
        pid = node.get_process_id()
        with open(f"/proc/{pid}/comm") as name:
            return f'"{name.read().strip()}" (process {pid})'
    except Exception:
        return "of this window"


def children(node, first=0, is_over=lambda: False):
    for index in range(first, node.get_child_count()):
        if is_over():  # asked before each, as a program that hangs takes seconds for each
            return
        try:
            child = node.get_child_at_index(index)
            if child:
                yield child
        except Exception:
            continue  # it has gone meanwhile


def frames_of(applications):
    """Whether each is active, its name, and the frame."""
    for application in applications:
        for frame in children(application):
            try:
                yield frame.get_state_set().contains(ACTIVE), frame.get_name() or "", frame
            except Exception:
                continue


def pick_frame(title, pid):
    applications = list(children(Atspi.get_desktop(0)))
    if not applications:
        loop.quit()  # the bus may have been started anew, and only another one of this program would find it
    own = [one for one in applications if one.get_process_id() == pid]
    # A program in a sandbox has another number out here. Then all are asked, and those that hang passed over.
    Atspi.set_timeout(2000 if own else 500, 0)
    answering = [one for one in own or applications if one.get_child_count() >= 0]
    if own and not answering:
        raise Refusal(f"The program {program_of(own[0])} does not answer, so its controls cannot be listed.")
    for _ in range(TURN_LOOKS):
        frames = list(frames_of(answering))
        active = [one for one in frames if one[0]]
        titled = [one for one in frames if title in one[1]]
        fitting = [one for one in titled if one[0]]
        if fitting or not own or not active or not titled:
            break
        time.sleep(TURN_SECONDS)  # the program may not know yet which of its windows is in front
    # A question or a menu has another name here than on the screen. Another program's window may have the same title.
    fitting = fitting or (own and (active[-1:] or titled))
    fitting = [one for one in fitting if one[1] == title] or fitting
    if len(fitting) > 1:
        raise Refusal("Several windows have this title and cannot be told apart, so no controls are listed.")
    return fitting[0][2] if fitting else None


def first_in_view(rows, box, is_over):
    """The number of the first row that can be seen. Above it may be the head of a table, which is no row."""
    for down in (4, 40, 80):
        if is_over():
            break
        try:
            found = rows.get_accessible_at_point(box.x + 8, box.y + down, Atspi.CoordType.SCREEN)
            while found and found.get_parent() != rows:
                found = found.get_parent()
            if found:
                return max(found.get_index_in_parent(), 0)
        except Exception:
            break
    return 0


class Listing:
    def __init__(self, limit):
        self.limit = limit
        self.elements = []
        self.is_cut = False
        self.lists = []
        self.end = time.monotonic() + CONTROLS_SECONDS

    def read(self, frame):
        """The rows of lists come last, as no button may be lost for them."""
        self.walk(frame, 1)
        self.end = time.monotonic() + ROWS_SECONDS
        for rows, depth, view in self.lists:  # it grows by the lists within
            if self.is_over():
                return
            self.walk(rows, depth, view, first_in_view(rows, view, self.is_over))

    def is_over(self):
        is_over = len(self.elements) >= self.limit or time.monotonic() > self.end
        self.is_cut = self.is_cut or is_over
        return is_over

    def walk(self, parent, depth, view=None, first=0):
        if depth > MAX_DEPTH:
            return
        for node in children(parent, first, self.is_over):
            try:
                states = node.get_state_set()
                if not states.contains(SHOWING):
                    continue
                role = node.get_role_name()
                box = node.get_extents(Atspi.CoordType.SCREEN)
                if view and box.y >= view.y + view.height:
                    return
                if view and not view.y <= box.y + box.height / 2 < view.y + view.height:
                    continue
                name = node.get_name() or ""
                if name or role not in HOLDERS:
                    self.elements.append({
                        "role": role,
                        "name": name,
                        "x": box.x,
                        "y": box.y,
                        "w": box.width,
                        "h": box.height,
                        "enabled": states.contains(SENSITIVE),
                        "password": role == "password text",
                    })
            except Exception:
                continue
            if role in LISTS:
                self.lists.append((node, depth + 1, box))
            else:
                self.walk(node, depth + 1)


def find_field(parent, is_over):
    for node in children(parent, is_over=is_over):
        try:
            states = node.get_state_set()
            if not states.contains(SHOWING):
                continue
            if states.contains(FOCUSED) and states.contains(EDITABLE) and "Text" in node.get_interfaces():
                return node
            found = None if node.get_role_name() in LISTS else find_field(node, is_over)
        except Exception:
            continue
        if found:
            return found
    return None


def field_with_keys(title, pid):
    """None where the program does not tell. The question is answered only when it has time for keys, too."""
    own = [one for one in children(Atspi.get_desktop(0)) if one.get_process_id() == pid]
    if not own:
        return None
    Atspi.set_timeout(BUSY_MS, 0)
    if own[0].get_child_count() < 0:
        raise Refusal("The program does not answer.")
    frame = pick_frame(title, pid)
    if not frame:
        return None
    stay_for(pid)
    end = time.monotonic() + FIELD_SECONDS
    field = find_field(frame, lambda: time.monotonic() > end)
    box = field and field.get_extents(Atspi.CoordType.SCREEN)
    # Editors that draw their text themselves take the keys by a field that nobody sees, and empty it.
    return field if box and min(box.width, box.height) > 2 else None


def place_of_keys(title, pid):
    field = field_with_keys(title, pid)
    if not field:
        return None
    places = [field.get_caret_offset()]
    if field.get_n_selections() > 0:
        places.append(field.get_selection(0).start_offset)
    return {"field": field.path, "at": min(places)}


def text_since(place, title, pid, lines):
    """What stands between that place and the keys. A field may be one paragraph of many."""
    field = field_with_keys(title, pid)
    if not field:
        return None
    got, end = "", field.get_caret_offset()
    for _ in range(lines + 1):
        is_first = not place or field.path == place["field"]
        got = Atspi.Text.get_text(field, place["at"] if place and is_first else 0, end) + got
        if is_first:
            return got
        field = field.get_parent().get_child_at_index(field.get_index_in_parent() - 1)
        got, end = "\n" + got, -1
    return None


def count_missing(text, place, title, pid):
    """How many letters of a typed text are not there. None where that can't be known."""
    lines = text.count("\n")
    got, changed = None, time.monotonic()
    while time.monotonic() < changed + STILL_SECONDS:
        now = text_since(place, title, pid, lines)
        if now is None or "\ufffc" in now:  # that stands for what has a text of its own
            return None
        if now != got:
            got, changed = now, time.monotonic()
        if len(got) >= len(text):
            break
        time.sleep(0.05)
    if got.endswith(text):
        return 0
    if not place and len(got) >= len(text):
        return None  # what stands there may be older
    changes = difflib.SequenceMatcher(None, text, got, autojunk=False).get_opcodes()
    shorter = [end - start - (new_end - new_start) for _, start, end, new_start, new_end in changes]
    missing = sum(count for count in shorter if count > 2) if got else len(text)  # "(c)" may have become one sign
    if missing:
        return None if lines else missing  # Enter may have sent the text, and emptied the field
    return 0 if len(got) >= len(text) else None


looked_into = set()


def stay_for(pid):
    def leave(handle, _):
        os.close(handle)
        looked_into.discard(pid)
        if not looked_into:
            loop.quit()
        return False

    if pid in looked_into:
        return
    try:
        handle = os.pidfd_open(pid)
    except (AttributeError, OSError):
        return  # before Python 3.9 and Linux 5.3 nobody tells of its end: this program stays until the app's
    GLib.io_add_watch(handle, GLib.PRIORITY_DEFAULT, GLib.IO_IN, leave)
    looked_into.add(pid)


def list_controls(title, pid, limit):
    listing = Listing(limit)
    frame = pick_frame(title, pid)
    if frame:
        stay_for(frame.get_process_id())
        listing.read(frame)
    return {"elements": listing.elements, "isCut": listing.is_cut}


def answer(request):
    window = request["title"], request["pid"]
    try:
        if request["op"] == "place":
            found = {"place": place_of_keys(*window)}
        elif request["op"] == "missing":
            found = {"missing": count_missing(request["text"], request["place"], *window)}
        else:
            found = list_controls(*window, request["limit"])
        tell(id=request["id"], ok=True, **found)
    except Refusal as refusal:
        tell(id=request["id"], ok=False, code="refused", message=str(refusal))
    except Exception as error:
        tell(id=request["id"], ok=False, code="failed", message=str(error))
        if request["op"] == "list":  # a field may just have closed
            loop.quit()


requests = open(0, "rb", buffering=0)  # what it has read ahead would wake nobody


def read(*_):
    line = requests.readline()
    if line:
        signal.alarm(STUCK_SECONDS)  # ends this program, which would else outlive the app
        answer(json.loads(line))
        signal.alarm(0)
    else:
        loop.quit()
    return bool(line)


loop = GLib.MainLoop()  # it also takes in what programs tell unasked, which would else pile up
GLib.io_add_watch(0, GLib.PRIORITY_DEFAULT, GLib.IO_IN | GLib.IO_HUP | GLib.IO_ERR, read)
tell(event="ready")
loop.run()
