/**
 * Whether all of `data` is what a terminal emulator says by itself: answers to a program's questions (terminal type,
 * cursor, modes, colours, settings), focus changes and mouse moves without a button. Shift+F3 looks like a cursor
 * position, which no terminal can tell apart.
 */
export const isTerminalReport = (data: string): boolean =>
  // oxlint-disable-next-line no-control-regex -- escape sequences begin with one
  /^(?:\x1b\[[?>]?[\d;]*[cnR]|\x1b\[\??[\d;]*\$y|\x1b\[[IO]|\x1b\[<3[5-9];\d+;\d+[Mm]|\x1b\]\d+(?:;\d+)?;rgb:[\da-fA-F/]+(?:\x07|\x1b\\)|\x1bP[01]\$r[^\x1b]*\x1b\\)+$/.test(
    data,
  );

/** Neither that, nor a click or the wheel. */
// oxlint-disable-next-line no-control-regex -- as above
export const isTyped = (data: string): boolean => !/^\x1b\[(?:<|M)/.test(data) && !isTerminalReport(data);

/** Whether it presses Enter. A line break in a paste, or with Alt, only goes on with the text. */
export const pressesEnter = (data: string): boolean =>
  // oxlint-disable-next-line no-control-regex -- as above
  /(?<!\x1b)\r/.test(data.replace(/\x1b\[200~.*?\x1b\[201~/gs, ''));
