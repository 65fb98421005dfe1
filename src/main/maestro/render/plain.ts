/** For tests: a rendered text without its colours. */
// oxlint-disable-next-line no-control-regex -- colours begin with it
export const plain = (text: string): string => text.replace(/\x1b\[[\d;]*m/g, '');
