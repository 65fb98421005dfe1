/** Repeat a letter, go to the next or last tab stop; add or remove lines, and scroll. */
const COUNTED = { b: 'cols', I: 'cols', Z: 'cols', L: 'rows', M: 'rows', S: 'rows', T: 'rows' } as const;

interface Emulator {
  cols: number;
  rows: number;
}
/** Its handlers get the numbers themselves, those of the public parser only a copy. */
interface Inside {
  _core: {
    registerCsiHandler(id: { final: string }, handler: (sequence: { params: Int32Array }) => boolean): unknown;
  };
}

/**
 * Has an emulator do nothing more often than its size allows. By itself it does it as often as it is told: a file with
 * the 13 bytes "\x1b[2147483647L", once printed, would stop the whole app for an hour.
 */
export const limitCounts = (emulator: Emulator): void => {
  const { _core: core } = emulator as Emulator & Inside;
  for (const [final, size] of Object.entries(COUNTED)) {
    core.registerCsiHandler({ final }, ({ params }) => {
      params[0] = Math.min(params[0]!, emulator[size]);
      return false; // the emulator carries it out
    });
  }
};
