"""
A small GTK program that prints, as JSON lines, what happens to it. Its arguments are the titles of more windows, each
with a long list and, below it, a button with the window's own id.
"""
import json
import sys

import gi

gi.require_version("Gtk", "3.0")
from gi.repository import Gdk, GdkX11, Gtk


def tell(**event):
    print(json.dumps(event), flush=True)


def named(widget, name):
    widget.get_accessible().set_name(name)
    return widget


rows = Gtk.ListStore(str)
for number in range(300):
    rows.append([f"Row {number}"])
for title in sys.argv[1:]:
    other = Gtk.Window(title=title, default_width=200, default_height=200)
    box = Gtk.Box(orientation=Gtk.Orientation.VERTICAL)
    other.add(box)
    view = Gtk.TreeView(model=rows)
    view.append_column(Gtk.TreeViewColumn("Name", Gtk.CellRendererText(), text=0))
    scroller = Gtk.ScrolledWindow(vexpand=True)
    scroller.add(view)
    box.add(scroller)
    other.realize()
    box.add(Gtk.Button(label=str(other.get_window().get_xid())))
    other.show_all()

window = Gtk.Window(title="Notes", default_width=500, default_height=400)
window.move(300, 300)
box = Gtk.Box(orientation=Gtk.Orientation.VERTICAL)
window.add(box)
for label in ("New note", "Delete note"):
    button = Gtk.Button(label=label)
    button.connect("clicked", lambda pressed: tell(click=pressed.get_label()))
    box.add(button)
box.add(named(Gtk.Entry(visibility=False), "Password"))
body = named(Gtk.TextView(vexpand=True, wrap_mode=Gtk.WrapMode.CHAR), "Body")
body.get_buffer().connect("changed", lambda buffer: tell(text=buffer.props.text))
box.add(body)


def ask():
    """It bears the title of the window behind, as many do, and has another name among the controls."""
    question = Gtk.MessageDialog(transient_for=window, title="Notes", text="Save changes?", modal=True)
    question.add_buttons("Keep", Gtk.ResponseType.YES)
    question.connect("response", lambda *_: question.destroy())
    question.show()


def on_key(_, event):
    if event.keyval == Gdk.KEY_F2:
        ask()
    if event.state & Gdk.ModifierType.CONTROL_MASK:
        tell(key="ctrl+" + Gdk.keyval_name(event.keyval))


window.connect("key-press-event", on_key)
window.show_all()
Gtk.main()
