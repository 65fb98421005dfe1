/** What a person should know of before they let a stranger's scripts run. */
import { createReadStream } from 'node:fs';
import path from 'node:path';
import { isFileInside } from './folders.ts';

/** Files are searched in pieces, each with the end of the one before: 240 MB at once held the app for 3 s. */
const PIECE_BYTES = 1024 * 1024;
const OVERLAP = 16 * 1024;

/** Each search consumes the line up to its first bar: tried anew at every word, 400 KB of "curl " took 24 s. */
const DOWNLOAD = /\b(?:curl|wget)\b[^|\n]*(\|\s*(?:sh|bash)\b)?/g;

const RISKY: [pattern: { test(text: string): boolean }, reason: string][] = [
  [/\brm\s+-rf\b/, 'recursive removal (rm -rf)'],
  [{ test: (text) => text.matchAll(DOWNLOAD).some(([, shell]) => shell) }, 'download piped straight into a shell'],
  [/\bsudo\b/, 'use of sudo'],
  [/\bdd\s+if=/, 'disk write with dd'],
  [/\b(?:mkfs|fdisk|parted)\b/, 'disk/partition operation'],
  [/\bnc\s+-|\bncat\b/, 'netcat (possible exfiltration)'],
  [/\/etc\/(?:passwd|shadow)\b/, 'access to system credentials'],
  [/\b(?:ssh-keygen|id_rsa)|\.ssh\//, 'access to SSH keys'],
];

export const risksIn = (text: string): string[] =>
  RISKY.filter(([pattern]) => pattern.test(text)).map(([, reason]) => reason);

/** Each reason once, in the order in which it was first found. */
export const risksInFiles = async (folder: string, names: string[]): Promise<string[]> => {
  const reasons = new Set<string>();
  for (const file of names.map((name) => path.join(folder, name))) {
    if (!(await isFileInside(folder, file))) continue;
    let text = '';
    for await (const piece of createReadStream(file, { encoding: 'utf8', highWaterMark: PIECE_BYTES })) {
      text = text.slice(-OVERLAP) + piece;
      for (const reason of risksIn(text)) reasons.add(reason);
    }
  }
  return [...reasons];
};
