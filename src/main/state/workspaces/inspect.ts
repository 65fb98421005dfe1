import { readdir } from 'node:fs/promises';
import path from 'node:path';
import type { SubProject, WorkspaceInspection } from '@halvek/shared/ipc/records';

const MANIFESTS = [
  'package.json',
  'pyproject.toml',
  'go.mod',
  'Cargo.toml',
  'pom.xml',
  'build.gradle',
  'Gemfile',
  'composer.json',
  'Makefile',
  'CMakeLists.txt',
  'mix.exs',
];
/** Made by a build or a program, or installed. */
export const IGNORED_DIRS = new Set([
  'node_modules',
  '.git',
  'dist',
  'build',
  'out',
  'target',
  '.venv',
  'venv',
  '__pycache__',
  '.next',
  '.cache',
  'vendor',
]);
const MAX_MARKERS = 3;
const MAX_SUBPROJECTS = 24;

/** Empty for a file, and for a folder that can't be read. */
const namesIn = (folder: string): Promise<string[]> => readdir(folder).catch(() => []);

const markersAmong = (names: readonly string[]): string[] => {
  const present = new Set(names);
  const manifests = MANIFESTS.filter((name) => present.has(name));
  return [...(present.has('.git') ? ['git'] : []), ...manifests].slice(0, MAX_MARKERS);
};

/** A folder that is no project itself may hold some: the person is then asked which one to open. */
export const inspectWorkspace = async (folder: string): Promise<WorkspaceInspection> => {
  const names = await namesIn(folder);
  const own = markersAmong(names);
  const isProject = own.length > 0;
  const subprojects: SubProject[] = [];
  for (const name of isProject ? [] : names) {
    if (subprojects.length === MAX_SUBPROJECTS) break;
    if (name.startsWith('.') || IGNORED_DIRS.has(name)) continue;
    const child = path.join(folder, name);
    const markers = markersAmong(await namesIn(child));
    if (markers.length > 0) subprojects.push({ path: child, name, markers });
  }
  subprojects.sort((a, b) => a.name.localeCompare(b.name));
  return { path: folder, isProject, isGitRepo: own.includes('git'), subprojects };
};
