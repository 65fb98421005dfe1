/** A scripted desktop, for runs that must not touch the real one. */
import { appendFileSync, readFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import {
  type DesktopDriver,
  type DesktopElement,
  DesktopError,
  type InputTarget,
  type MouseButton,
  OtherWindowError,
} from '../contract.ts';
import { normalizeRole } from '../elements.ts';
import { splitCombo } from './combo.ts';

interface FakeElement extends Omit<DesktopElement, 'enabled' | 'credential'> {
  enabled?: boolean;
  credential?: boolean;
  /** The window that a left click shows and activates. */
  opens?: string;
  /** A left click hides its own window. */
  closes?: boolean;
}

interface FakeWindow {
  id: string;
  title: string;
  visible?: boolean;
  elements?: FakeElement[];
}

interface FakeScene {
  screen?: { width: number; height: number };
  active?: string;
  windows: FakeWindow[];
}

const BODY = { role: 'text', name: 'Body', x: 10, y: 70, w: 1200, h: 600 };

const DEFAULT_FAKE_SCENE: FakeScene = {
  active: 'notes',
  windows: [
    {
      id: 'notes',
      title: 'Notes — shopping.txt',
      elements: [
        { role: 'menu item', name: 'File', x: 10, y: 30, w: 50, h: 20 },
        { role: 'push button', name: 'New note', x: 70, y: 30, w: 90, h: 24, opens: 'new-note' },
        { role: 'push button', name: 'Delete note', x: 170, y: 30, w: 100, h: 24 },
        BODY,
      ],
    },
    {
      id: 'new-note',
      title: 'Notes — untitled',
      visible: false,
      elements: [BODY, { role: 'push button', name: 'Close', x: 1180, y: 30, w: 60, h: 24, closes: true }],
    },
    {
      id: 'calc',
      title: 'Calculator',
      elements: [
        { role: 'push button', name: '7', x: 900, y: 300, w: 40, h: 40 },
        { role: 'push button', name: '=', x: 1000, y: 400, w: 40, h: 40 },
      ],
    },
  ],
};

const TINY_PNG = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==';

/** A bad file never becomes the default scene: such a run would prove nothing. */
const readScene = (file: string): FakeScene => {
  let scene: FakeScene | null;
  try {
    scene = JSON.parse(readFileSync(file, 'utf8'));
  } catch (error) {
    const reason = (error as Error).message;
    throw new DesktopError('DESKTOP_UNAVAILABLE', `EVU_DESKTOP_FAKE_SCRIPT is not a readable scene (${reason}).`);
  }
  if (Array.isArray(scene?.windows)) return scene;
  throw new DesktopError('DESKTOP_UNAVAILABLE', 'EVU_DESKTOP_FAKE_SCRIPT must be { windows: [...] }.');
};

export class FakeDesktopDriver implements DesktopDriver {
  readonly actions: Record<string, unknown>[] = [];
  readonly #scene: FakeScene;
  readonly #logPath: string | undefined;
  #activeId: string | null;

  static fromEnv({ EVU_DESKTOP_FAKE_SCRIPT: file, EVU_DESKTOP_FAKE_LOG: log }: NodeJS.ProcessEnv) {
    return new FakeDesktopDriver(file ? readScene(file) : DEFAULT_FAKE_SCENE, log);
  }

  constructor(scene = DEFAULT_FAKE_SCENE, logPath?: string) {
    this.#scene = structuredClone(scene);
    this.#logPath = logPath;
    this.#activeId = scene.active ?? this.#visible()[0]?.id ?? null;
  }

  #visible() {
    return this.#scene.windows.filter(({ visible }) => visible !== false);
  }

  #shown(id = this.#activeId) {
    return this.#visible().find((window) => window.id === id);
  }

  record(entry: Record<string, unknown>): void {
    this.actions.push(entry);
    if (this.#logPath) appendFileSync(this.#logPath, `${JSON.stringify({ at: Date.now(), ...entry })}\n`);
  }

  /** Changes the scene behind an agent's back. */
  mutate(change: (windows: FakeWindow[]) => void): void {
    change(this.#scene.windows);
  }

  async capabilities() {
    const fake = { available: true, tool: 'fake' };
    return { platform: 'fake', sessionType: 'unknown' as const, input: fake, screenshot: fake, windows: fake };
  }

  async screenSize() {
    return { width: 1280, height: 800, ...this.#scene.screen };
  }

  async moveMouse(x: number, y: number) {
    this.record({ action: 'move', x, y });
  }

  #expect(into: InputTarget): void {
    if (into !== undefined && into !== (this.#shown()?.id ?? null)) throw new OtherWindowError('Another is in front.');
  }

  async click(x: number, y: number, button: MouseButton, double: boolean, into?: InputTarget) {
    this.#expect(into);
    const window = this.#shown();
    const hit = window?.elements?.find((box) => x >= box.x && x < box.x + box.w && y >= box.y && y < box.y + box.h);
    this.record({ action: 'click', x, y, button, double, hit: hit?.name ?? null, window: this.#activeId });
    if (!window || !hit || hit.enabled === false || button !== 'left') return;
    const opened = this.#scene.windows.find(({ id }) => id === hit.opens);
    if (opened) {
      opened.visible = true;
      this.#activeId = opened.id;
    }
    if (hit.closes) {
      window.visible = false;
      this.#activeId = this.#visible()[0]?.id ?? null;
    }
  }

  async type(text: string, into?: InputTarget) {
    this.#expect(into);
    this.record({ action: 'type', text, window: this.#activeId });
  }

  async press(combo: string, into?: InputTarget) {
    splitCombo(combo);
    this.#expect(into);
    this.record({ action: 'press', combo, window: this.#activeId });
  }

  async scroll(dx: number, dy: number) {
    this.record({ action: 'scroll', dx, dy });
  }

  async screenshot(pathPng: string) {
    await writeFile(pathPng, TINY_PNG, 'base64');
    this.record({ action: 'screenshot' });
  }

  async listWindows() {
    return this.#visible().map(({ id, title }) => ({ id, title }));
  }

  async activeWindow() {
    const window = this.#shown();
    return window ? { id: window.id, title: window.title } : null;
  }

  async activateWindow(id: string) {
    this.#activeId = id;
    this.record({ action: 'activate', window: id });
  }

  async listElements(windowId?: string) {
    const elements = (this.#shown(windowId)?.elements ?? []).map(({ role, name, x, y, w, h, enabled, credential }) => ({
      role: normalizeRole(role),
      name,
      x,
      y,
      w,
      h,
      enabled: enabled !== false,
      credential: credential === true,
    }));
    return { elements, isCut: false };
  }
}
