/** "localhost:3000" gives "http://localhost:3000/"; null for what is no web address. The main process does the same. */
export const normalizeAppUrl = (raw: string): string | null => {
  const text = raw.trim();
  const url = URL.parse(/^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `http://${text}`);
  return url && /^https?:$/.test(url.protocol) ? url.href : null;
};
