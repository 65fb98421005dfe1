/** Stands where none is known. It must survive `normalizeSentryDsn` unchanged. */
export const PLACEHOLDER_DSN = 'https://none@crash-reports.invalid/0';

/** The address of a crash-report service, with its public key and project; null for a text that is none. */
export const normalizeSentryDsn = (text: string): string | null => {
  const url = URL.parse(text.trim());
  if (!url || !['http:', 'https:'].includes(url.protocol)) return null;
  const { protocol, username, password, host, pathname, search, hash } = url;
  if (!host || !username || password || search || hash) return null;
  const path = pathname.split('/').filter(Boolean);
  return /^[\w-]+$/.test(path.at(-1) ?? '') ? `${protocol}//${username}@${host}/${path.join('/')}` : null;
};

/** The person's own service comes before the one that the build names. */
export const resolveSentryDsn = (given = '', ofBuild = ''): { dsn: string; source: 'env' | 'build' } => {
  const dsn = normalizeSentryDsn(given);
  return dsn ? { dsn, source: 'env' } : { dsn: normalizeSentryDsn(ofBuild) ?? PLACEHOLDER_DSN, source: 'build' };
};
