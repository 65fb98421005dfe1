export const common = {
  close: 'Close',
  back: 'Back',
  loading: 'Loading…',
  error: 'Something went wrong',
  retry: 'Retry',
  previousPicture: 'Previous',
  nextPicture: 'Next',
  unsaved:
    'Changes cannot be saved; the disk may be full. Free some space and keep the app open: it tries again by itself.',
  unsavedSecrets:
    'Your keyring has not given out its key: new keys and tokens last only until the app closes. Unlock it, start Halvek Evu again, and enter them once more.',
  cancel: 'Cancel',
  changed: 'Unsaved changes',
  discardConfirm: 'Confirm discard',
  session: 'session',
  mission: 'mission',
  in: 'in',
  out: 'out',
} as const;
