import type { Agent } from '@halvek/shared/domain/squad';
import type { ReactNode } from 'react';
import { Badge, Choice, type Option } from '../kit/index.ts';

interface AgentChoiceProps {
  agent: Agent;
  /** What stands for "no choice of its own". */
  fallback: ReactNode;
  options: readonly Option<string>[];
  value: string | null;
  onChange: (value: string | null) => void;
  /** Says at the end what the fallback is. */
  note?: ReactNode;
}

/** A choice for one agent of the team. */
export function AgentChoice({ agent, fallback, options, value, onChange, note }: AgentChoiceProps) {
  return (
    <div className="agent-row">
      <Badge accent={agent.accent} title={agent.name}>
        {agent.shortLabel}
      </Badge>
      <div className="row wrap">
        <Choice
          label={agent.name}
          options={[{ value: '', label: fallback }, ...options]}
          value={value ?? ''}
          onChange={(chosen) => onChange(chosen || null)}
        />
        {note && <span className="faint">{note}</span>}
      </div>
    </div>
  );
}
