import path from 'node:path';
import { cutText, own } from '@halvek/shared/values';

const MAX_NAME = 120;
const MAX_KEPT_EXTENSION = 16;

const MIME_BY_EXT: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.svg': 'image/svg+xml',
  '.bmp': 'image/bmp',
  '.pdf': 'application/pdf',
  '.txt': 'text/plain',
  '.md': 'text/markdown',
  '.json': 'application/json',
  '.csv': 'text/csv',
  '.html': 'text/html',
  '.xml': 'application/xml',
  '.zip': 'application/zip',
  '.doc': 'application/msword',
  '.docx': 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  '.xls': 'application/vnd.ms-excel',
  '.xlsx': 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  '.ppt': 'application/vnd.ms-powerpoint',
  '.pptx': 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
};

export const mimeOf = (extension: string): string =>
  own(MIME_BY_EXT, extension.toLowerCase()) ?? 'application/octet-stream';

// oxlint-disable-next-line no-control-regex -- Windows refuses them in names, or terminals take them for keys
const UNSAFE = /[/\\:*?"<>|\u0000-\u001f\u007f-\u009f]/g;

/** One component of a path, valid on every system. */
export const sanitize = (name: string): string => {
  const clean = cutText(name.replace(UNSAFE, '_').trim(), MAX_NAME);
  return (/^\.+$/.test(clean) ? '_' : clean) || 'anexo';
};

/** A too long name keeps its extension. */
export const sanitizeFileName = (rawName: string): string => {
  const name = path.basename(rawName);
  if (name.length <= MAX_NAME) return sanitize(name);
  const extension = path.extname(name);
  const kept = extension.length <= MAX_KEPT_EXTENSION ? extension : '';
  return sanitize(cutText(name, MAX_NAME - kept.length) + kept);
};
