import type { AgentEvolutionSummary } from '@halvek/shared/domain/evolution/views';
import { FIELD_COMPACT } from '../../kit/index.ts';
import { selectAgent } from '../data/store.ts';
import { useText } from '../texts.ts';

/** In place of the rail, where there is no room for it. */
export function AgentPicker({ agents, value = '' }: { agents: readonly AgentEvolutionSummary[]; value?: string }) {
  const t = useText();
  return (
    <select
      className={`${FIELD_COMPACT} justify-self-start text-12`}
      aria-label={t('evolution.rail.title')}
      value={value}
      onChange={({ target }) => selectAgent(target.value || null)}
    >
      <option value="">{t('evolution.rail.all')}</option>
      {agents.map(({ agentId, name }) => (
        <option key={agentId} value={agentId}>
          {name}
        </option>
      ))}
    </select>
  );
}
