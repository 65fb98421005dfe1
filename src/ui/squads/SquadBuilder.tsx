import type { Effort } from '@halvek/shared/domain/adapter';
import { findModelOption, withSavedModels } from '@halvek/shared/domain/modelCatalog';
import type { Agent, Squad } from '@halvek/shared/domain/squad';
import { own } from '@halvek/shared/values';
import { Check } from 'lucide-react';
import { useId, useRef, useState } from 'react';
import {
  Badge,
  Button,
  CancelButton,
  Choice,
  describedBy,
  Field,
  FIELD_CLASS,
  PageHead,
  Problem,
} from '../kit/index.ts';
import { useApp } from '../store/app.ts';
import { useForm } from '../store/drafts.ts';
import { useModelOptions } from '../store/selectors.ts';
import { useText } from '../texts.ts';
import { AgentChoice } from './AgentChoice.tsx';
import { Chip } from './Chip.tsx';
import { Group } from './Group.tsx';
import { EFFORT_LEVELS } from './missionChoices.ts';
import { draftOf, recipesFor, squadRecord, toggleAgent, togglePoolModel, withEntry } from './squadDraft.ts';

const TEXTS = ['name', 'outcome', 'description', 'briefTemplate'];

interface SquadBuilderProps {
  base: Squad | null;
  /** Changes `base`; otherwise a new squad begins as its copy. */
  editing: boolean;
  onBack: () => void;
}

/** The form for a custom squad. */
export function SquadBuilder({ base, editing, onBack }: SquadBuilderProps) {
  const t = useText();
  const id = useId();
  const catalog = useApp((state) => state.catalog);
  const [initial] = useState(() => {
    const name = base ? (editing ? base.name : t('squads.builder.copyName', { name: base.name })) : '';
    return draftOf(base, name, catalog);
  });
  const place = base && editing ? `${base.id} squad` : `new squad ${base?.id ?? 'blank'}`;
  const { form: draft, change: set, ...kept } = useForm(place, initial, TEXTS);
  const [attempted, setAttempted] = useState(false);
  const [saving, setSaving] = useState(false);
  const [serverError, setServerError] = useState<string | null>(null);
  const nameField = useRef<HTMLInputElement>(null);
  const team = useRef<HTMLUListElement>(null);

  const maestroAgentId = base?.maestroAgentId ?? 'maestro';
  const executors = catalog?.agents.filter((agent) => agent.id !== maestroAgentId) ?? [];
  const selected = draft.agentIds.flatMap((agentId) => executors.find((agent) => agent.id === agentId) ?? []);
  const { recipes, gates } = recipesFor(draft.agentIds, catalog);
  const models = withSavedModels(useModelOptions(), [
    draft.maestroModel,
    ...draft.modelPool,
    ...Object.values(draft.agentModels),
  ]);
  const nameError = attempted && !draft.name.trim() && t('squads.builder.nameRequired');
  const teamError = attempted && draft.agentIds.length === 0 && t('squads.builder.agentsRequired');

  const save = async () => {
    setAttempted(true);
    setServerError(null);
    if (!draft.name.trim()) return nameField.current?.focus();
    if (draft.agentIds.length === 0) return team.current?.querySelector('button')?.focus();
    if (saving) return;
    setSaving(true);
    const record = squadRecord(draft, maestroAgentId, { recipes, gates });
    try {
      await (base && editing ? evu.squad.update({ ...base, ...record }) : evu.squad.create(record));
      kept.forget();
      onBack();
    } catch (error) {
      setServerError((error as Error).message);
    }
    setSaving(false);
  };

  return (
    <>
      <div className="page">
        <div className="page-column">
          <PageHead
            onBack={onBack}
            label={t('squads.custom')}
            title={editing ? t('squads.builder.editTitle') : t('squads.builder.createTitle')}
            subtitle={t('squads.builder.subtitle')}
            isChanged={kept.isChanged}
          />
          <div className="form">
            <div className="columns">
              <Field id={`${id}-name`} label={t('squads.builder.name')} error={nameError}>
                <input
                  ref={nameField}
                  id={`${id}-name`}
                  className={FIELD_CLASS}
                  placeholder={t('squads.builder.namePlaceholder')}
                  autoFocus
                  value={draft.name}
                  onChange={(event) => set({ name: event.target.value })}
                  aria-invalid={Boolean(nameError)}
                  aria-describedby={describedBy(`${id}-name`, undefined, nameError)}
                />
              </Field>
              <Field id={`${id}-outcome`} label={t('squads.builder.outcome')} hint={t('squads.builder.outcomeHint')}>
                <input
                  id={`${id}-outcome`}
                  className={FIELD_CLASS}
                  placeholder={t('squads.builder.outcomePlaceholder')}
                  value={draft.outcome}
                  onChange={(event) => set({ outcome: event.target.value })}
                  aria-describedby={`${id}-outcome-hint`}
                />
              </Field>
            </div>
            <Field id={`${id}-description`} label={t('squads.builder.description')}>
              <textarea
                id={`${id}-description`}
                className={FIELD_CLASS}
                rows={2}
                placeholder={t('squads.builder.descriptionPlaceholder')}
                value={draft.description}
                onChange={(event) => set({ description: event.target.value })}
              />
            </Field>

            <Group label={t('squads.builder.agents')} hint={t('squads.builder.agentsHint')} error={teamError}>
              <ul ref={team} className="agent-tiles">
                {executors.map((agent) => (
                  <AgentTile
                    key={agent.id}
                    agent={agent}
                    on={draft.agentIds.includes(agent.id)}
                    onClick={() => set(toggleAgent(draft, agent.id))}
                  />
                ))}
              </ul>
              <p className="dim mt-2">
                {draft.agentIds.length} {t('squads.panes', { count: draft.agentIds.length })} · {gates}{' '}
                {t('squads.gates', { count: gates })} · {t('squads.builder.recipesDerived', { count: recipes.length })}
              </p>
            </Group>

            <Group label={t('squads.builder.maestroModel')} hint={t('squads.builder.maestroModelHint')}>
              <Choice
                label={t('squads.builder.maestroModel')}
                options={[
                  { value: '', label: t('squads.builder.appDefault') },
                  ...models.map((model) => ({ value: model.id, label: model.label })),
                ]}
                value={draft.maestroModel ?? ''}
                onChange={(model) => set({ maestroModel: model || null })}
              />
            </Group>
            <Group label={t('squads.builder.modelPool')} hint={t('squads.builder.modelPoolHint')}>
              <div className="chips">
                {models.map((model) => (
                  <Chip
                    key={model.id}
                    on={draft.modelPool.includes(model.id)}
                    onClick={() => set(togglePoolModel(draft, model.id))}
                  >
                    {model.label}
                  </Chip>
                ))}
              </div>
              {draft.modelPool.length === 0 && <p className="dim mt-2">{t('squads.builder.modelPoolAny')}</p>}
            </Group>

            {selected.length > 0 && (
              <>
                <Group label={t('squads.builder.agentModels')} hint={t('squads.builder.agentModelsHint')}>
                  {selected.map((agent) => {
                    const value = own(draft.agentModels, agent.id) ?? null;
                    const usual = findModelOption(agent.model);
                    return (
                      <AgentChoice
                        key={agent.id}
                        agent={agent}
                        fallback={t('squads.builder.agentModelDefault')}
                        options={models
                          .filter((model) => draft.modelPool.length === 0 || draft.modelPool.includes(model.id))
                          .map((model) => ({ value: model.id, label: model.label }))}
                        value={value}
                        onChange={(model) => set({ agentModels: withEntry(draft.agentModels, agent.id, model) })}
                        note={value !== null && usual && `${t('squads.builder.agentModelDefault')}: ${usual.label}`}
                      />
                    );
                  })}
                </Group>
                <Group label={t('squads.builder.agentEfforts')} hint={t('squads.builder.agentEffortsHint')}>
                  {selected.map((agent) => {
                    const value = own(draft.agentEfforts, agent.id) ?? null;
                    return (
                      <AgentChoice
                        key={agent.id}
                        agent={agent}
                        fallback={t('squads.builder.agentModelDefault')}
                        options={EFFORT_LEVELS.map((effort) => ({ value: effort, label: effort }))}
                        value={value}
                        onChange={(effort) =>
                          set({ agentEfforts: withEntry(draft.agentEfforts, agent.id, effort as Effort | null) })
                        }
                        note={value === null && `${t('squads.builder.agentModelDefault')}: ${agent.effort}`}
                      />
                    );
                  })}
                </Group>
              </>
            )}

            <Field
              id={`${id}-brief`}
              label={t('squads.builder.briefTemplate')}
              hint={t('squads.builder.briefTemplateHint')}
            >
              <textarea
                id={`${id}-brief`}
                className={FIELD_CLASS}
                rows={3}
                placeholder={t('squads.builder.briefTemplatePlaceholder')}
                value={draft.briefTemplate}
                onChange={(event) => set({ briefTemplate: event.target.value })}
                aria-describedby={`${id}-brief-hint`}
              />
            </Field>
          </div>
        </div>
      </div>
      <footer className="action-bar">
        <div className="wrap">
          <Problem className="w-full">{serverError}</Problem>
          <Button variant="primary" size="md" disabled={saving} onClick={save}>
            {saving && <i className="spinner" />}
            {editing ? t('squads.builder.save') : t('squads.builder.create')}
          </Button>
          <CancelButton size="md" form={kept} onCancel={onBack} />
        </div>
      </footer>
    </>
  );
}

function AgentTile({ agent, on, onClick }: { agent: Agent; on: boolean; onClick: () => void }) {
  return (
    <li>
      <button type="button" className="card agent-tile" aria-pressed={on} onClick={onClick}>
        <i className="check-box">{on && <Check className="icon icon-12" />}</i>
        <Badge accent={agent.accent}>{agent.shortLabel}</Badge>
        <span className="dim line-clamp-3" title={agent.description}>
          {agent.description}
        </span>
      </button>
    </li>
  );
}
