/** On macOS the system draws the window's buttons. */
export const isMac: boolean = globalThis.evu?.platform === 'darwin';
