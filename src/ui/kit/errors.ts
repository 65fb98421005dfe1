export interface BridgeError {
  code: string;
  message: string;
}

/** The whole text of a failure, with its code. */
export const errorText = (error: unknown): string => (error instanceof Error ? error.message : String(error));

/** A refused request fails with "[CODE] message". Any other text counts as a message of the code "UNKNOWN". */
export const parseBrowserError = (error: unknown): BridgeError => {
  const text = errorText(error);
  const [, code, message] = /^\[([\w/-]+)\]\s*([^]*)$/.exec(text) ?? [];
  return code === undefined ? { code: 'UNKNOWN', message: text } : { code, message: message ?? '' };
};

/** A failure as it came, with its code: for views of what programs do, where the code helps to look it up. */
export const codedText = ({ code, message }: BridgeError): string =>
  code === 'UNKNOWN' ? message : `[${code}] ${message}`;

/** The code of a refused request, or "". */
export const ipcCode = (error: unknown): string => {
  const { code } = parseBrowserError(error);
  return code === 'UNKNOWN' ? '' : code;
};
/** What a refused request says to the person. */
export const ipcMessage = (error: unknown): string => parseBrowserError(error).message;
