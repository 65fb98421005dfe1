/** How close a pane is to the context that it may carry, as the name of a colour. */
export const contextTone = (tokens: number, limit: number | null): 'dim' | 'warn' | 'error' => {
  if (limit === null) return 'dim';
  const share = tokens / limit;
  return share >= 1 ? 'error' : share >= 0.7 ? 'warn' : 'dim';
};

/** The last named part of a path. */
export const folderName = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path;
