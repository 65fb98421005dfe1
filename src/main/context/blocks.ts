/** Edits of the blocks that a maestro may write. A refusal is a value, and changes nothing. */
import {
  CONTEXT_BLOCK_LIMITS,
  type ContextBlock,
  ContextBlockLabel,
} from '@halvek/shared/domain/contextEngine/knowledge';
import type { BlockChange } from '../mcp/tools/contextPorts.ts';
import type { ContextEngine } from './contract.ts';
import type { ContextStore } from './store/contract.ts';

const BLOCK_DESCRIPTIONS: Partial<Record<ContextBlockLabel, string>> = {
  'mission:notes':
    'Working notes for this mission: observations, gotchas, running state the maestro wants its successor to read.',
  'mission:decisions':
    'Decisions taken during this mission and the reasoning — written before a recycle, read by the restart brief.',
};

const asBullets = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
    .map((line) => `\n- ${line}`)
    .join('');

export const blockEdits = (
  store: ContextStore,
  onChanged: (change: BlockChange) => void,
  describe = (label: ContextBlockLabel) => BLOCK_DESCRIPTIONS[label] ?? label,
): Pick<ContextEngine, 'appendBlock' | 'replaceBlock'> => {
  /** A mission's block comes to be at its first use; the project's only mirror its memory file. */
  const resolveBlock = ({ workspaceId, missionId, label, source }: BlockChange) => {
    if (!ContextBlockLabel.options.includes(label)) return 'NO_BLOCK';
    const ofProject = label.startsWith('project:');
    const stored = store.getBlock(workspaceId, ofProject ? null : missionId, label);
    if (stored) return stored.readOnly ? 'READ_ONLY' : stored;
    if (ofProject) return 'READ_ONLY';
    const empty = { description: describe(label), value: '', limit: CONTEXT_BLOCK_LIMITS[label], readOnly: false };
    return store.upsertBlock({ workspaceId, missionId, label, source, ...empty });
  };

  const save = (block: ContextBlock, value: string, change: BlockChange) => {
    if (value.length > block.limit) return { error: 'BLOCK_FULL' as const };
    const saved = store.upsertBlock({ ...block, value, source: change.source });
    onChanged(change);
    return { block: saved };
  };

  return {
    appendBlock(change) {
      const block = resolveBlock(change);
      return typeof block === 'string' ? { error: block } : save(block, block.value + asBullets(change.text), change);
    },

    replaceBlock(change) {
      const block = resolveBlock(change);
      if (typeof block === 'string') return { error: block };
      const around = change.oldText ? block.value.split(change.oldText) : [];
      if (around.length !== 2) return { error: around.length < 2 ? 'NO_MATCH' : 'AMBIGUOUS' };
      return save(block, around.join(change.newText), change);
    },
  };
};
