/** The versions whose notice the person has closed. */
export const dismissKey = (version: string): string => `evu:update-dismissed:${version}`;

export const isDismissed = (version: string): boolean => {
  try {
    return localStorage.getItem(dismissKey(version)) === '1';
  } catch {
    return false;
  }
};

export const dismiss = (version: string): void => {
  try {
    localStorage.setItem(dismissKey(version), '1');
  } catch {
    // Not stored, the dismissal holds until the app is closed.
  }
};
