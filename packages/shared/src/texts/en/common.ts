export const common = {
  close: 'Close',
  back: 'Back',
  loading: 'Loading…',
  error: 'Something went wrong',
  retry: 'Retry',
  session: 'session',
  mission: 'mission',
  in: 'in',
  out: 'out',
} as const;
