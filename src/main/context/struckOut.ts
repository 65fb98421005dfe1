/** What a person has struck out of the project's memory as wrong, although its file still says it. */
import type { ContextBlock, ContextFact } from '@halvek/shared/domain/contextEngine/knowledge';
import { cutText } from '@halvek/shared/values';
import { factKey } from '../project/memory/format.ts';
import { MAX_STATEMENT } from './ingest/ingestion.ts';
import type { ContextStoreRead } from './store/contract.ts';

const statementOf = (line: string): string => cutText(factKey(line), MAX_STATEMENT);

export const struckOutOf = (store: ContextStoreRead, workspaceId: string, text: string): ContextFact[] => {
  const told = new Set(text.split('\n').map(statementOf));
  return store
    .findFacts({ workspaceId, kind: 'memory_item', struckOut: true, limit: 200 })
    .filter(({ statement }) => told.has(statementOf(statement)));
};

/** A block of the project mirrors a section of that file. */
export const withoutStruckOut = (store: ContextStoreRead, block: ContextBlock): ContextBlock => {
  if (!block.label.startsWith('project:')) return block;
  const wrong = struckOutOf(store, block.workspaceId, block.value)
    .filter(({ subject }) => block.label === `project:${subject.toLowerCase()}`)
    .map(({ statement }) => statementOf(statement));
  const lines = block.value.split('\n').filter((line) => !wrong.includes(statementOf(line)));
  return { ...block, value: lines.join('\n') };
};
