import { parseDocument, visit } from 'yaml';
import { objectOf, textOf } from '../common/jsonFields.ts';

/** The parser's time grows with the square of the keys: 400 KB held the app for 13 s, at every listing. */
const MAX_LENGTH = 16 * 1024;

interface FrontMatter {
  name?: string | undefined;
  description?: string | undefined;
  version?: string | undefined;
  tags?: string[] | undefined;
}

/** Numbers and booleans stay as they are written: version 1.10 is not 1.1. */
const readYaml = (text: string): unknown => {
  const document = parseDocument(text, { logLevel: 'error' });
  if (document.errors.length > 0) return null;
  visit(document, {
    Scalar(_, scalar) {
      if (typeof scalar.value === 'number' || typeof scalar.value === 'boolean') scalar.value = scalar.source;
    },
  });
  try {
    return document.toJS();
  } catch {
    return null; // aliases that lead nowhere, or multiply without end
  }
};

const tagsOf = (value: unknown): string[] | undefined => {
  if (typeof value === 'string') return [value];
  return Array.isArray(value) ? value.filter((tag) => typeof tag === 'string') : undefined;
};

/** What a `SKILL.md` says of itself between its first two lines of "---". What cannot be read is absent. */
export const parseFrontMatter = (written: string): FrontMatter => {
  // Editors on Windows add a mark and carriage returns. Without a description no agent would find the skill.
  const text = written.replace(/^\ufeff/, '').replaceAll('\r\n', '\n');
  const end = text.startsWith('---\n') ? text.indexOf('\n---', 4) : -1;
  if (end < 0 || end > MAX_LENGTH) return {};
  const { name, description, version, tags, metadata } = objectOf(readYaml(text.slice(4, end)));
  return {
    name: textOf(name),
    description: textOf(description),
    version: textOf(version),
    tags: tagsOf(objectOf(objectOf(metadata).hermes).tags) ?? tagsOf(tags),
  };
};
