/** The only way out to the web: opens an absolute http or https address in the person's own browser. */
export const openLink = (url: string): void => {
  if (URL.canParse(url) && /^https?:$/.test(new URL(url).protocol)) window.open(url, '_blank', 'noopener,noreferrer');
};
