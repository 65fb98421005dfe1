import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';

/**
 * A browser's first start enters the app into the desktop's menu, by hundreds of processes: a quarter of all that it does.
 * The PATH with this folder first leads it to tools that do nothing.
 */
export const withoutMenu = (folder: string): string => {
  mkdirSync(folder, { recursive: true });
  for (const tool of ['xdg-desktop-menu', 'xdg-icon-resource']) {
    writeFileSync(path.join(folder, tool), '#!/bin/sh\n', { mode: 0o755 });
  }
  return `${folder}${path.delimiter}${process.env.PATH}`;
};
