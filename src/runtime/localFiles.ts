import { isUtf8 } from 'node:buffer';
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { contentTypes } from './uiServer.ts';

/**
 * The browser shows local files in its own tabs only. A view gets them from this host, which no server has. The pages of a
 * project have a name below it, and so an origin with what they store. A page in a frame has one for itself: the page around
 * it can show what lies beside it, but not read that.
 */
const host = 'files.localhost';
export const local = /^http:\/\/(?:\w+\.)?files\.localhost\//;

/** For `Fetch.enable`. */
export const localPattern = `http://*${host}/*`;

const pathOf = (url: string) => fileURLToPath(fromView(url).replace(/[?#].*/s, ''));

/** The project that a page belongs to, or else the topmost folder with a start page: pages use files from beside and above them. */
const surroundings = (file: string): string => {
  const own = /[\\/]$/.test(file) ? path.resolve(file) : path.dirname(file);
  let site = own;
  for (let folder = own; folder !== homedir() && folder !== path.dirname(folder); folder = path.dirname(folder)) {
    if (existsSync(path.join(folder, '.git'))) return folder;
    if (existsSync(path.join(folder, 'index.html'))) site = folder;
  }
  return site;
};

const siteOf = (url: string): string => {
  try {
    return `site ${surroundings(pathOf(url))}`;
  } catch {
    return ''; // it cannot be the address of a file
  }
};

/** Where a view finds what `url` means. */
export const toView = (url: string, isFramed = false): string => {
  const { protocol, host: server, pathname, search, hash } = URL.parse(url) ?? {};
  if (protocol !== 'file:' || server) return url;
  const owner = isFramed ? `frame ${pathname}` : siteOf(url);
  const name = createHash('sha256').update(owner).digest('hex').slice(0, 32);
  return `http://${name}.${host}${pathname}${search}${hash}`;
};
export const isLocal = (url: string): boolean => local.test(url);
/** However it is spelled. Only a `file:` address may lead there: a web address comes from anybody. */
export const namesLocalHost = (url: string): boolean => `.${URL.parse(url)?.hostname}`.endsWith(`.${host}`);
/** As people write it. */
export const fromView = (url: string): string => url.replace(local, 'file:///');

/** What a page may show and use but not read as text, just as when it is opened in a browser tab. */
const usable = new Set(['Document', 'Frame', 'Font', 'Image', 'Media', 'Script', 'Stylesheet']);

/**
 * Where a page gets a file that it has asked for at `url`. Other pages, modules and fonts have to be of its own origin. What
 * holds more than code, such as a picture, must not be: a script could read it.
 */
const placeOf = (url: string, resourceType: string, contentType: string): string => {
  const isPage = contentType.startsWith('text/html');
  if (['Document', 'Frame'].includes(resourceType)) return toView(fromView(url), resourceType === 'Frame' || !isPage);
  const isCode = resourceType === 'Font' || ['text/css', 'text/javascript'].includes(contentType);
  return isCode ? url : url.replace(local, `http://${host}/`);
};

/**
 * The file that a view asks for, when the page may have it: a page is hardly ever the person's own work alone, and must
 * not carry off the rest of the disk. `page` is the local page that asks; without it, the app itself does. The document of a
 * frame is of the type `Frame`.
 */
export const readLocal = async (url: string, resourceType: string, page: string | undefined) => {
  let file = await realpath(pathOf(url));
  if ((await stat(file)).isDirectory()) file = await realpath(path.join(file, 'index.html'));
  if (page !== undefined) {
    const around = surroundings(await realpath(pathOf(page)));
    if (!usable.has(resourceType) || !file.startsWith(around + path.sep)) throw new Error('Not for a page');
  }
  const body = await readFile(file);
  const unknown = body.includes(0) ? 'application/octet-stream' : 'text/plain; charset=utf-8'; // saved, or shown
  const usual = contentTypes[path.extname(file).toLowerCase()] ?? unknown;
  const contentType = usual.startsWith('text/html') && !isUtf8(body) ? 'text/html' : usual; // an old page names its encoding
  return { contentType, place: placeOf(url, resourceType, contentType), body };
};
