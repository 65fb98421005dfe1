/**
 * A path as one word of a shell's line. Whoever offered a file for download has chosen its name. Each sign is escaped by
 * itself, as that also holds where the person has left a quote open. On Windows, the shell is PowerShell.
 */
export const shellPath = (path: string, platform: NodeJS.Platform = process.platform): string =>
  platform === 'win32' ? `'${path.replace(/['‘’‚‛]/g, '$&$&')}'` : path.replace(/(?![\w./-])[ -~]/g, '\\$&');
