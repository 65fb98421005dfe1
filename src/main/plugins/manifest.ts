import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { PluginManifest } from '@halvek/shared/domain/plugin';
import { installFailure } from '@halvek/shared/texts/installFailures';
import { isWithin } from '../common/folderWithin.ts';
import { readInside, subfoldersOf } from '../sources/folders.ts';
import { PluginError } from '../state/core/errors.ts';

const MANIFEST_FILE = 'evu.plugin.json';
/** All of it goes to the page. */
const MAX_MANIFEST_BYTES = 1024 * 1024;

const invalid = (rule: string) => new PluginError('PLUGIN_INVALID_MANIFEST', installFailure('badManifest', rule));

export const readManifest = async (folder: string): Promise<PluginManifest> => {
  const text = await readInside(folder, MANIFEST_FILE, MAX_MANIFEST_BYTES);
  if (text === null) throw new PluginError('PLUGIN_MANIFEST_NOT_FOUND', installFailure('noManifest', folder));
  let json: unknown;
  try {
    json = JSON.parse(text);
  } catch (error) {
    throw new PluginError('PLUGIN_INVALID_MANIFEST', installFailure('manifestNotJson', (error as Error).message));
  }
  // Where the schema has no words of its own, the author is told which field is meant.
  const { data, error } = PluginManifest.safeParse(json, {
    error: ({ path: field, code }) => `${field?.join('.') || MANIFEST_FILE}: ${code.replaceAll('_', ' ')}`,
  });
  if (!data) throw invalid(error.issues[0]?.message ?? 'não bate com o schema');
  return data;
};

/** Archives and repositories often wrap their content in a folder, or several. */
export const resolveManifestRoot = async (folder: string, depth = 0): Promise<string> => {
  if (depth > 2 || (await readInside(folder, MANIFEST_FILE, 1)) !== null) return folder;
  const [only, another] = await subfoldersOf(folder);
  return only && !another ? resolveManifestRoot(only, depth + 1) : folder;
};

/** What is wrong with a view's entry file, if anything. */
const faultOfEntry = async (folder: string, entry: string): Promise<string | null> => {
  if (path.isAbsolute(entry) || entry.split(/[/\\]/).some((segment) => segment.startsWith('.'))) {
    return 'must be a relative path inside the plugin folder';
  }
  const file = await realpath(path.join(folder, entry)).catch(() => null);
  if (!file) return `${entry} does not exist`;
  if (!(await isWithin(folder, file))) return 'escapes the plugin folder';
  return (await stat(file)).isFile() ? null : `${entry} is not a file`;
};

/** The rules for views that the schema cannot tell. */
export const validateViews = async ({ contributes }: PluginManifest, folder: string): Promise<void> => {
  const { views = [], integrations = [] } = contributes;
  const seen = new Set<string>();
  for (const { id, integration, entry } of views) {
    if (seen.has(id)) throw invalid(`view "${id}" is declared twice`);
    seen.add(id);
    if (integration && !integrations.some((declared) => declared.id === integration)) {
      throw invalid(`view "${id}" names integration "${integration}", which contributes.integrations does not declare`);
    }
    const fault = entry && (await faultOfEntry(folder, entry));
    if (fault) throw invalid(`view "${id}" entry ${fault}`);
  }
  if (new Set(views.map((view) => view.integration)).size > 1) {
    throw invalid(
      'all views of a plugin must use the same source (one integration, or entry files) — the plugin has a single view origin',
    );
  }
};
