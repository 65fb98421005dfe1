export interface LoadFailure {
  url: string;
  /** As the browser names it: "ERR_CONNECTION_REFUSED", -102. */
  reason: string;
  code: number;
}

/** The browser's numbers for the reasons that it gives. */
const codes: Record<string, number> = {
  Failed: -2,
  TimedOut: -7,
  AccessDenied: -10,
  BlockedByClient: -20,
  BlockedByResponse: -27,
  ConnectionClosed: -100,
  ConnectionReset: -101,
  ConnectionRefused: -102,
  ConnectionAborted: -103,
  ConnectionFailed: -104,
  NameNotResolved: -105,
  InternetDisconnected: -106,
  AddressUnreachable: -109,
};

/** Undefined for a load that was only stopped or replaced. */
export const loadFailure = (url: string, reason: string): LoadFailure | undefined => {
  const code = codes[reason];
  const name = `ERR${reason.replace(/[A-Z]/g, (letter) => `_${letter}`).toUpperCase()}`;
  return code === undefined ? undefined : { url, reason: name, code };
};
