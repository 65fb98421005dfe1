// JavaScript for Automation: `osascript -l JavaScript desktop.js <operation>` calls `run` and prints what it returns.
// The arguments come in the environment, since a typed text may be a password and anybody can read the process list.
ObjC.import('stdlib');
ObjC.import('CoreGraphics');
ObjC.import('AppKit');

const HID_TAP = 0;
const MOUSE_MOVED = 5;
const CLICK_STATE = 1;
const LINES = 1;
const BUTTONS = {
  left: { down: 1, up: 2, number: 0 },
  right: { down: 3, up: 4, number: 1 },
  middle: { down: 25, up: 26, number: 2 },
};
const MAX_DEPTH = 8;

function attempt(read, otherwise) {
  try {
    return read();
  } catch {
    return otherwise;
  }
}

/** One of the permission calls, which the bridge does not describe and older systems lack (then null). */
function askSystem(name) {
  attempt(() => ObjC.bindFunction(name, ['bool', []]));
  return typeof $[name] === 'function' ? Boolean($[name]()) : null;
}

function allowed(what, ask) {
  if (askSystem(`CGPreflight${what}Access`) !== false) return true;
  if (ask) askSystem(`CGRequest${what}Access`);
  return false;
}

function cgOk(event) {
  return Boolean(event) && !attempt(() => event.isNil(), false);
}

function post(event, what) {
  if (!cgOk(event)) throw new Error(`CoreGraphics could not create the ${what} event`);
  $.CGEventPost(HID_TAP, event);
}

function at(x, y) {
  const event = $.CGEventCreate(null);
  if (!cgOk(event)) return true; // it cannot be told
  const pointer = $.CGEventGetLocation(event);
  return Math.abs(pointer.x - x) <= 1 && Math.abs(pointer.y - y) <= 1;
}

function moveTo(x, y) {
  post($.CGEventCreateMouseEvent(null, MOUSE_MOVED, { x, y }, 0), 'mouse-move');
  delay(0.05);
  return at(x, y);
}

function titleOf(process, window) {
  return `${process.name()} — ${(window && window.name()) || ''}`;
}

function frontmost(se) {
  return se.processes.whose({ frontmost: true })()[0];
}

/** Windows have no lasting number here: it is told by its program. Without `into` there is no such question. */
function isElsewhere(a, se) {
  if (a.into === undefined) return false;
  const process = frontmost(se);
  return (process ? String(process.unixId()) : null) !== (a.into && a.into.split(':')[0]);
}

function describe(element) {
  const [x, y] = element.position();
  const [w, h] = element.size();
  const role = element.role();
  const name = attempt(() => element.name()) || attempt(() => element.description()) || '';
  // AppKit gives a password field the role of any text field, and tells it by the subrole.
  const password = [role, attempt(() => element.subrole())].includes('AXSecureTextField');
  return { role, name, x, y, w, h, enabled: attempt(() => element.enabled()) !== false, password };
}

/** An id is that of the process and the window's place in it, as in "812:0". Without one: the active window. */
function windowOf(se, id) {
  const [unixId, index] = id ? id.split(':').map(Number) : [null, 0];
  const process = id ? se.processes.whose({ unixId })()[0] : frontmost(se);
  return { process, window: process && process.windows()[index] };
}

const MAC_SCRIPTS = {
  screenSize() {
    const screen = attempt(() => $.NSScreen.screens.objectAtIndex(0));
    const { width, height } = (cgOk(screen) ? screen : $.NSScreen.mainScreen).frame.size;
    return JSON.stringify({ width, height });
  },

  screenAccess: (a) => (allowed('ScreenCapture', a.ask) ? 'OK' : 'NO_SCREEN_ACCESS'),

  move(a) {
    if (!allowed('PostEvent', a.ask)) return 'NO_POST_ACCESS';
    return moveTo(a.x, a.y) ? 'OK' : 'NOT_MOVED';
  },

  click(a, se) {
    if (isElsewhere(a, se)) return 'OTHER_WINDOW';
    const moved = MAC_SCRIPTS.move(a);
    if (moved !== 'OK') return moved;
    const button = BUTTONS[a.button];
    const send = (way, count) => {
      const event = $.CGEventCreateMouseEvent(null, button[way], { x: a.x, y: a.y }, button.number);
      if (cgOk(event)) $.CGEventSetIntegerValueField(event, CLICK_STATE, count);
      post(event, `mouse-${way}`);
    };
    for (let count = 1; count <= a.repeat; count++) {
      send('down', count);
      delay(0.02);
      send('up', count);
    }
    return 'OK';
  },

  scroll(a) {
    if (!allowed('PostEvent', a.ask)) return 'NO_POST_ACCESS';
    // The call without the 2 is variadic, which the bridge cannot make reliably.
    post($.CGEventCreateScrollWheelEvent2(null, LINES, 2, a.dy, a.dx, 0), 'scroll');
    return 'OK';
  },

  type(a, se) {
    if (isElsewhere(a, se)) return 'OTHER_WINDOW';
    se.keystroke(a.text);
    return 'OK';
  },

  press(a, se) {
    if (isElsewhere(a, se)) return 'OTHER_WINDOW';
    // An empty list does not mean "no modifiers" to every version of System Events.
    const options = a.mods.length > 0 ? [{ using: a.mods }] : [];
    if (a.code === null) se.keystroke(a.char, ...options);
    else se.keyCode(a.code, ...options);
    return 'OK';
  },

  listWindows(_, se) {
    const windows = se.processes
      .whose({ visible: true })()
      .flatMap((process) =>
        process
          .windows()
          .map((window, index) => ({ id: `${process.unixId()}:${index}`, title: titleOf(process, window) })),
      );
    return JSON.stringify(windows);
  },

  activeWindow(_, se) {
    const process = frontmost(se);
    if (!process) return 'null';
    return JSON.stringify({ id: `${process.unixId()}:0`, title: titleOf(process, process.windows()[0]) });
  },

  activateWindow(a, se) {
    const found = windowOf(se, a.id);
    if (!found.window) return 'NO_WINDOW';
    found.process.frontmost = true;
    attempt(() => found.window.actions.byName('AXRaise').perform());
    return 'OK';
  },

  listElements(a, se) {
    const { window } = windowOf(se, a.window);
    const elements = [];
    const walk = (parent, depth) => {
      if (depth > MAX_DEPTH || elements.length >= a.limit) return;
      for (const child of attempt(() => parent.uiElements(), [])) {
        if (elements.length >= a.limit) return;
        attempt(() => elements.push(describe(child)));
        walk(child, depth + 1);
      }
    };
    if (window) walk(window, 0);
    return JSON.stringify(elements);
  },
};

// oxlint-disable-next-line no-unused-vars -- osascript calls it
function run([operation]) {
  const a = JSON.parse(ObjC.unwrap($.NSProcessInfo.processInfo.environment.objectForKey('EVU_DESKTOP_ARGS')));
  return MAC_SCRIPTS[operation](a, Application('System Events'));
}
