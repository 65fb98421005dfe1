import { type Capability, DesktopError, type MouseButton } from '../../contract.ts';
import { toWtypeArgs } from './keys.ts';

const YDO_BUTTON = { left: '0xC0', right: '0xC1', middle: '0xC2' };

export const unavailable = (message: string) => new DesktopError('DESKTOP_UNAVAILABLE', message);
export const lacking = (hint: string): Capability => ({ available: false, tool: null, hint });

interface Programs {
  has: (program: string) => Promise<boolean>;
  /** For a program that presses keys or buttons. `input` goes to its standard input. */
  inject: (program: string, args: (string | number)[], input?: string) => Promise<unknown>;
}

/** Mouse and keys on pure Wayland: ydotool has both, but no combinations of keys; wtype has all keys. */
export class WaylandTools {
  readonly #programs: Programs;

  constructor(programs: Programs) {
    this.#programs = programs;
  }

  async capability(): Promise<Capability> {
    const { has } = this.#programs;
    const [mouse, combos] = await Promise.all([has('ydotool'), has('wtype')]);
    if (mouse && combos) return { available: true, tool: 'ydotool+wtype' };
    if (mouse) return { available: true, tool: 'ydotool', hint: 'keyboard combos unavailable: sudo apt install wtype' };
    if (!combos) return lacking('sudo apt install ydotool wtype');
    return {
      available: true,
      tool: 'wtype',
      hint: 'mouse unavailable: sudo apt install ydotool (and enable ydotoold)',
    };
  }

  async #ydotool(...args: (string | number)[]): Promise<void> {
    const { has, inject } = this.#programs;
    if (!(await has('ydotool'))) {
      const note = (await has('wtype')) ? 'The installed wtype only covers the keyboard. ' : '';
      throw unavailable(
        `Mouse on pure Wayland needs ydotool. ${note}Install it with \`sudo apt install ydotool\` and make sure the daemon is running (\`systemctl start ydotool\` or run \`ydotoold\`).`,
      );
    }
    await inject('ydotool', args);
  }

  moveMouse(x: number, y: number) {
    return this.#ydotool('mousemove', '--absolute', '-x', x, '-y', y);
  }

  async click(x: number, y: number, button: MouseButton, double: boolean) {
    await this.moveMouse(x, y);
    await this.#ydotool('click', ...(double ? ['--repeat', 2] : []), YDO_BUTTON[button]);
  }

  scroll(dx: number, dy: number) {
    return this.#ydotool('mousemove', '--wheel', '-x', dx, '-y', -dy);
  }

  async type(text: string) {
    const { has, inject } = this.#programs;
    if (await has('wtype')) await inject('wtype', ['-'], text);
    else if (await has('ydotool')) await inject('ydotool', ['type', '--file', '-'], text);
    else {
      throw unavailable(
        'Digitar em Wayland puro precisa de wtype ou ydotool. Instale com `sudo apt install wtype` (ou ydotool, com o daemon ydotoold ativo).',
      );
    }
  }

  async press(combo: string) {
    const { has, inject } = this.#programs;
    if (!(await has('wtype'))) {
      const note = (await has('ydotool'))
        ? 'The installed ydotool only covers mouse and typing here (combos require raw keycodes). '
        : '';
      throw unavailable(
        `Keyboard combos on pure Wayland need wtype. ${note}Install it with \`sudo apt install wtype\` and try again.`,
      );
    }
    await inject('wtype', toWtypeArgs(combo));
  }
}
