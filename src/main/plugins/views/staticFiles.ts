import { readFile, stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import path from 'node:path';
import { contentTypes } from '../../../runtime/uiServer.ts';
import { isWithin } from '../../common/folderWithin.ts';
import { sendErrorPage } from './errorPage.ts';

const MIME: Record<string, string> = {
  ...contentTypes,
  '.css': 'text/css; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.ttf': 'font/ttf',
  '.txt': 'text/plain; charset=utf-8',
  '.woff': 'font/woff',
};

/** null for what is hidden, lies outside the folder or is no file. */
const readStaticFile = async (root: string, url: string) => {
  try {
    const asked = decodeURIComponent(url.split('?')[0]!);
    if (asked.includes('\\') || asked.split('/').some((segment) => segment.startsWith('.'))) return null;
    const file = path.join(root, asked);
    if (!(await isWithin(root, file)) || !(await stat(file)).isFile()) return null;
    return { content: await readFile(file), type: MIME[path.extname(file).toLowerCase()] };
  } catch {
    return null;
  }
};

export const serveStatic = async (request: IncomingMessage, response: ServerResponse, root: string): Promise<void> => {
  if (request.method !== 'GET' && request.method !== 'HEAD') {
    return sendErrorPage(response, 405, 'Method not allowed', 'Static plugin views only answer GET and HEAD.');
  }
  const file = await readStaticFile(root, request.url!);
  if (!file) return sendErrorPage(response, 404, 'Not found', 'This file is not part of the plugin view.');
  response.writeHead(200, { 'content-type': file.type ?? 'application/octet-stream', 'cache-control': 'no-cache' });
  response.end(file.content);
};
