import { extname } from 'node:path';
import { CONTEXT_ARTIFACT_MAX_BODY } from '@halvek/shared/domain/contextEngine/knowledge';
import { cutText } from '@halvek/shared/values';
import { readStart } from './readStart.ts';

const TEXT_EXTENSIONS = ['.md', '.txt', '.log', '.json'];

/** What can be searched of a piece of evidence. */
export const extractText = async (path: string): Promise<{ body: string; truncated: boolean }> => {
  const enoughBytes = 3 * (CONTEXT_ARTIFACT_MAX_BODY + 1); // a UTF-16 unit takes three at most
  const text = TEXT_EXTENSIONS.includes(extname(path).toLowerCase()) ? await readStart(path, enoughBytes) : '';
  return { body: cutText(text, CONTEXT_ARTIFACT_MAX_BODY), truncated: text.length > CONTEXT_ARTIFACT_MAX_BODY };
};
