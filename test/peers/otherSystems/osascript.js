// Runs a real script of JavaScript for Automation, with doubles of CoreGraphics and System Events that note its events.
import { appendFileSync, readFileSync } from 'node:fs';
import { runInNewContext } from 'node:vm';

const [_option, _language, script, ...argv] = process.argv.slice(2);
const { refused, processes = [] } = JSON.parse(process.env.SCENE);
const note = (...event) => appendFileSync(process.env.LOG, `${JSON.stringify(event)}\n`);
if (argv.length !== 1) throw new Error('more than the operation stands in the process list');

const size = { width: 1440, height: 900 };
let pointer = { x: 0, y: 0 };
const $ = {
  NSProcessInfo: { processInfo: { environment: { objectForKey: (name) => process.env[name] } } },
  NSScreen: { screens: { objectAtIndex: () => ({ frame: { size } }) } },
  CGPreflightPostEventAccess: () => !refused,
  CGPreflightScreenCaptureAccess: () => !refused,
  CGRequestPostEventAccess: () => note('prompt', 'input'),
  CGRequestScreenCaptureAccess: () => note('prompt', 'screen'),
  CGEventCreate: () => ({}),
  CGEventGetLocation: () => pointer,
  CGEventCreateMouseEvent: (_, type, at, button) => ({ at, values: ['mouse', type, button] }),
  CGEventCreateScrollWheelEvent2: (_, ...values) => ({ values: ['wheel', ...values] }),
  CGEventSetIntegerValueField: (event, field, value) => event.values.push({ [field]: value }),
  CGEventPost(_, { at, values }) {
    if (at) pointer = { x: Math.min(at.x, size.width - 1), y: Math.min(at.y, size.height - 1) };
    note(...values);
  },
};

/** The bridge reads a property by calling it. */
const element = ({ children = [], ...properties }) => ({
  ...Object.fromEntries(Object.entries(properties).map(([name, value]) => [name, () => value])),
  uiElements: () => children.map(element),
  windows: () => children.map(element),
  actions: { byName: (action) => ({ perform: () => note(action, properties.name) }) },
});
const trusted =
  (work) =>
  (...args) => {
    if (refused) throw new Error('osascript is not allowed assistive access. (-1719)');
    return work(...args);
  };
const systemEvents = {
  keystroke: trusted((...args) => note('keystroke', ...args)),
  keyCode: trusted((...args) => note('keyCode', ...args)),
  processes: {
    whose: trusted(
      (filter) => () =>
        processes.filter((it) => Object.entries(filter).every(([name, value]) => it[name] === value)).map(element),
    ),
  },
};

const globals = { $, ObjC: { import() {}, unwrap: (it) => it }, delay() {}, Application: () => systemEvents, argv };
try {
  console.log(runInNewContext(`${readFileSync(script, 'utf8')}\nrun(argv)`, globals));
} catch (error) {
  console.error(`${script}: execution error: Error: ${error.message}`);
  process.exitCode = 1;
}
