import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import path from 'node:path';

/**
 * Keeps the browser from offering to translate the UI: its box covers the title bar, and a click on it would send the
 * screen's text away. Neither a switch nor the page's own word for it does that. The rest of the preferences stays.
 */
export const withoutTranslation = async (folder: string): Promise<void> => {
  const file = path.join(folder, 'Default/Preferences');
  const text = await readFile(file, 'utf8').catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT') throw error;
    return '{}';
  });
  const preferences = JSON.parse(text) as { translate?: { enabled?: boolean } };
  if (preferences.translate?.enabled === false) return;
  preferences.translate = { ...preferences.translate, enabled: false };
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
  await writeFile(`${file}.new`, JSON.stringify(preferences), { mode: 0o600 });
  await rename(`${file}.new`, file);
};
