/** Folders, repositories and archives to install from, for tests. */
import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { crc32, deflateRawSync } from 'node:zlib';
import { onTestFinished, vi } from 'vitest';

/** By their paths: a text, or where a link leads. */
export type Files = Record<string, string | { link: string }>;

export const writeFiles = (folder: string, files: Files): string => {
  for (const [name, content] of Object.entries(files)) {
    const file = path.join(folder, name);
    mkdirSync(path.dirname(file), { recursive: true });
    if (typeof content === 'string') writeFileSync(file, content);
    else symlinkSync(content.link, file);
  }
  return folder;
};

/** Commits the files to a repository that git finds at `https://<address>`, for whoever has this home folder. */
export const publishRepository = (home: string, address: string, files: Files) => {
  const hosted = path.join(home, '..', 'hosted');
  const folder = writeFiles(path.join(hosted, address), files);
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', folder, '-c', 'user.name=Dev', '-c', 'user.email=dev@example.com', ...args]);
  git('-c', 'init.defaultBranch=main', 'init', '-q');
  git('add', '-A');
  git('commit', '-qm', 'Publish');
  mkdirSync(home, { recursive: true });
  appendFileSync(path.join(home, '.gitconfig'), `[url "file://${hosted}/"]\n\tinsteadOf = https://\n`);
  return { folder, git };
};

/** An archive as nobody's packer would make it: any name, links, and a `size` that need not be true. */
export const zipOf = (files: Record<string, Files[string] | { text: string; size: number }>): Buffer => {
  const numbers = (...fields: [bytes: 2 | 4, value: number][]) =>
    Buffer.concat(fields.map(([bytes, value]) => Buffer.from(new Uint32Array([value]).buffer).subarray(0, bytes)));
  let [body, directory] = [Buffer.alloc(0), Buffer.alloc(0)];
  for (const [entry, given] of Object.entries(files)) {
    const content = typeof given === 'string' ? { text: given } : given;
    const data = Buffer.from('link' in content ? content.link : content.text);
    const [name, packed] = [Buffer.from(entry), deflateRawSync(data)];
    const size = 'size' in content ? content.size : data.length;
    const mode = 'link' in content ? 0o120777 : 0o100644;
    // prettier-ignore
    const header = numbers([2, 20], [2, 0x800], [2, 8], [4, 0], [4, crc32(data)], [4, packed.length], [4, size], [2, name.length], [2, 0]);
    const place = numbers([2, 0], [4, 0], [4, mode * 0x10000], [4, body.length]);
    directory = Buffer.concat([directory, numbers([4, 0x02014b50], [2, 0x314]), header, place, name]);
    body = Buffer.concat([body, numbers([4, 0x04034b50]), header, name, packed]);
  }
  const count = Object.keys(files).length;
  const end = numbers([4, 0x06054b50], [4, 0], [2, count], [2, count], [4, directory.length], [4, body.length], [2, 0]);
  return Buffer.concat([body, directory, end]);
};

/** A home and a temporary folder of the test's own. */
export const scratchMachine = () => {
  const root = realpathSync(mkdtempSync(path.join(tmpdir(), 'evu-s-')));
  const [home, temporary] = [path.join(root, 'home'), path.join(root, 'tmp')];
  for (const folder of [home, temporary]) mkdirSync(folder);
  vi.stubEnv('HOME', home);
  vi.stubEnv('TMPDIR', temporary);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(root, { recursive: true, force: true });
  });
  return {
    root,
    home,
    temporary,
    /** What installs have left of their scratch. */
    leftovers: () => readdirSync(path.join(temporary, 'evu-scratch')),
    folder: (name: string, files: Files) => writeFiles(path.join(root, name), files),
    archive: (name: string, files: Parameters<typeof zipOf>[0]) => {
      writeFileSync(path.join(root, name), zipOf(files));
      return path.join(root, name);
    },
  };
};
