export interface BridgeError {
  code: string;
  message: string;
}

/** A refused request fails with "[CODE] message". Any other text counts as a message of the code "UNKNOWN". */
export const parseBrowserError = (error: unknown): BridgeError => {
  const text = error instanceof Error ? error.message : String(error);
  const [, code, message] = /^\[([\w/-]+)\]\s*([^]*)$/.exec(text) ?? [];
  return code === undefined ? { code: 'UNKNOWN', message: text } : { code, message: message ?? '' };
};

/** The code of a refused request, or "". */
export const ipcCode = (error: unknown): string => {
  const { code } = parseBrowserError(error);
  return code === 'UNKNOWN' ? '' : code;
};
/** What a refused request says to the person. */
export const ipcMessage = (error: unknown): string => parseBrowserError(error).message;
