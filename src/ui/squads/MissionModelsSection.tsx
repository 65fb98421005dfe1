import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import { findModelOption, withSavedModels } from '@halvek/shared/domain/modelCatalog';
import { type Agent, resolveAgentModel, type Squad } from '@halvek/shared/domain/squad';
import { own } from '@halvek/shared/values';
import { ChevronDown, ChevronRight } from 'lucide-react';
import { useState } from 'react';
import { useModelOptions } from '../store/selectors.ts';
import { useText } from '../texts.ts';
import { AgentChoice } from './AgentChoice.tsx';
import { Chip } from './Chip.tsx';
import { unavailableReason } from './models.ts';

interface MissionModelsSectionProps {
  squad: Squad;
  agents: readonly Agent[];
  pool: readonly string[]; // the mission's own; empty: the squad's
  effectivePool: readonly string[];
  onToggleModel: (model: string) => void;
  onInherit: () => void;
  agentModels: Readonly<Record<string, string>>;
  onAgentModel: (agentId: string, model: string | null) => void;
  clis: readonly CliInfo[];
}

/** The models for this one mission, where they differ from the squad's. */
export function MissionModelsSection(props: MissionModelsSectionProps) {
  const { squad, agents, pool, effectivePool, agentModels, clis } = props;
  const t = useText();
  const [open, setOpen] = useState(pool.length > 0 || Object.keys(agentModels).length > 0);
  const live = useModelOptions();
  const models = withSavedModels(live, [
    ...pool,
    ...effectivePool,
    ...Object.values(agentModels),
    ...Object.values(squad.agentModels),
  ]).map((model) => {
    const reason = unavailableReason(model.adapter, clis);
    return { ...model, unavailable: reason && t(reason) };
  });
  const released = models.filter((model) => effectivePool.length === 0 || effectivePool.includes(model.id));
  const Chevron = open ? ChevronDown : ChevronRight;
  return (
    <section className="field">
      <div>
        <button type="button" className="row field-label" aria-expanded={open} onClick={() => setOpen(!open)}>
          <Chevron className="icon icon-12" />
          {t('squads.missionModels')}
        </button>
      </div>
      <p className="field-hint">{t('squads.missionModelsHint')}</p>
      {open && (
        <>
          <div className="field mt-3">
            <h3 className="label">{t('squads.missionPool')}</h3>
            <div className="chips">
              <Chip on={pool.length === 0} onClick={props.onInherit}>
                {t('squads.missionPoolInherit')}
              </Chip>
              {models.map(({ id, label, unavailable }) => (
                <ModelChip
                  key={id}
                  label={label}
                  on={effectivePool.includes(id)}
                  onClick={() => props.onToggleModel(id)}
                  disabled={unavailable !== undefined}
                  unavailable={unavailable}
                />
              ))}
            </div>
            {effectivePool.length === 0 && <p className="dim">{t('squads.builder.modelPoolAny')}</p>}
          </div>
          {agents.length > 0 && (
            <div className="mt-3">
              <h3 className="label">{t('squads.missionAgentModels')}</h3>
              {agents.map((agent) => {
                const usual = resolveAgentModel(agent.id, {}, squad.agentModels, agent.model);
                const option = findModelOption(usual);
                const reason = option && unavailableReason(option.adapter, clis);
                return (
                  <AgentChoice
                    key={agent.id}
                    agent={agent}
                    fallback={
                      <>
                        {t('squads.missionAgentModelDefault')}{' '}
                        <span className="faint">
                          ({option?.label ?? usual}
                          {reason && ` · ${t(reason)}`})
                        </span>
                      </>
                    }
                    options={released.map(({ id, label, unavailable }) => ({
                      value: id,
                      label: withReason(label, unavailable),
                      ...(unavailable && { disabled: true, title: unavailable }),
                    }))}
                    value={own(agentModels, agent.id) ?? null}
                    onChange={(model) => props.onAgentModel(agent.id, model)}
                  />
                );
              })}
            </div>
          )}
        </>
      )}
    </section>
  );
}

const withReason = (label: string, unavailable: string | undefined) =>
  unavailable ? `${label} (${unavailable})` : label;

interface ModelChipProps {
  label: string;
  on: boolean;
  onClick: () => void;
  disabled?: boolean;
  unavailable?: string | undefined;
}

function ModelChip({ label, unavailable, ...chip }: ModelChipProps) {
  return (
    <Chip {...chip} title={unavailable}>
      {withReason(label, unavailable)}
    </Chip>
  );
}
