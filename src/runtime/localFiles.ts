import { existsSync } from 'node:fs';
import { readFile, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { contentTypes } from './uiServer.ts';

/** The browser shows local files in its own tabs only. A view gets them under this address, which no server has. */
const site = 'http://files.localhost/';

/** Where a view finds what `url` means. */
export const toView = (url: string): string => {
  const { protocol, host, pathname, search, hash } = URL.parse(url) ?? {};
  return protocol === 'file:' && !host ? site + pathname!.slice(1) + search + hash : url;
};
export const isLocal = (url: string): boolean => url.startsWith(site);
/** However it is spelled. Only a `file:` address may lead there: a web address comes from anybody. */
export const namesLocalHost = (url: string): boolean => URL.parse(url)?.hostname === new URL(site).hostname;
/** As people write it. */
export const fromView = (url: string): string => (isLocal(url) ? `file:///${url.slice(site.length)}` : url);

const pathOf = (url: string) => fileURLToPath(fromView(url).replace(/[?#].*/s, ''));

/** The project that a page belongs to, or else its folder: pages use files from beside and above them. */
const surroundings = (file: string): string => {
  const own = path.dirname(file);
  for (let folder = own; folder !== homedir() && folder !== path.dirname(folder); folder = path.dirname(folder)) {
    if (existsSync(path.join(folder, '.git'))) return folder;
  }
  return own;
};

/** What a page may use but not read as text, just as when it is opened in a browser tab. */
const usable = new Set(['Font', 'Image', 'Media', 'Script', 'Stylesheet']);

/**
 * The file that a view asks for, when the page may have it: a page is hardly ever the person's own work alone, and must
 * not carry off the rest of the disk. `page` is the local page that asks; without it, the app itself does.
 */
export const readLocal = async (url: string, resourceType: string, page: string | undefined) => {
  let file = await realpath(pathOf(url));
  if ((await stat(file)).isDirectory()) file = await realpath(path.join(file, 'index.html'));
  const contentType = contentTypes[path.extname(file).toLowerCase()] ?? 'text/plain; charset=utf-8';
  if (page !== undefined) {
    const isPage = resourceType === 'Document' && contentType.startsWith('text/html');
    const around = surroundings(await realpath(pathOf(page)));
    if (!(isPage || usable.has(resourceType)) || !file.startsWith(around + path.sep)) throw new Error('Not for a page');
  }
  return { contentType, body: await readFile(file) };
};
