import { BOT_TEACH_MAX_BOTS, BOT_TEACH_MAX_PARAMS, type TeachCompiledBy } from '@halvek/shared/domain/teach/skill';
import { asksTeachPermission, canFixStep } from '@halvek/shared/domain/teach/step';
import { Trash2, TriangleAlert, Undo2 } from 'lucide-react';
import { Button, IconButton, Problem } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { BotAvatar } from '../BotAvatar.tsx';
import { useText } from '../texts.ts';
import { CountedField, Part, Tick } from './fields.tsx';
import {
  hasNoSteps,
  PARAM_TEXTS,
  paramError,
  SKILL_TEXTS,
  type SkillForm,
  type SkillFormParam,
  type SkillFormStep,
  stepErrors,
  stepWithoutParam,
  skillTextError,
  usedParams,
} from './skillForm.ts';
import { StepRow } from './StepRow.tsx';

/** Beyond a line's limit, so that the person is told instead of being cut off. */
const TYPED_MAX = 250;

interface Editing<T> {
  value: T;
  onChange: (value: T) => void;
  /** Once the person has tried to save. */
  showErrors: boolean;
}

export function SkillEditor({
  value: form,
  onChange,
  showErrors,
  compiledBy,
}: Editing<SkillForm> & { compiledBy: TeachCompiledBy }) {
  const t = useText();
  const { params, steps } = form;
  const used = usedParams(form);
  const full = stepWithoutParam(form) + 1;
  const text = (key: keyof typeof SKILL_TEXTS, hint?: string) => {
    const error = showErrors ? skillTextError(form, key) : undefined;
    return (
      <CountedField
        label={t(`bots.teach.review.${key}`)}
        hint={hint}
        error={error && t(`bots.teach.review.error.${error}`)}
        max={SKILL_TEXTS[key][0]}
        rows={key === 'name' ? undefined : 2}
        value={form[key]}
        onChange={(typed) => onChange({ ...form, [key]: typed })}
      />
    );
  };
  return (
    <>
      {compiledBy === 'template' && (
        <p className="banner banner-warn rounded-md">
          <TriangleAlert className="icon" />
          {t('bots.teach.review.templateNote')}
        </p>
      )}
      <div className="grid gap-4">
        {text('name')}
        {text('whenToUse', t('bots.teach.review.whenToUseHint'))}
        {text('description')}
        {text('successCheck', t('bots.teach.review.successCheckHint'))}
      </div>
      <Part title={t('bots.teach.review.params')} hint={t('bots.teach.review.paramsHint')}>
        {full > 0 && (
          <p className="banner banner-warn rounded-md">
            <TriangleAlert className="icon" />
            {t('bots.teach.review.paramsFull', { max: BOT_TEACH_MAX_PARAMS, step: full })}
          </p>
        )}
        {params.length === 0 && <p className="dim">{t('bots.teach.review.paramsEmpty')}</p>}
        {params.map((param, index) => (
          <Param
            key={param.name}
            value={param}
            isUsed={used.has(param.name)}
            showErrors={showErrors}
            onChange={(changed) => onChange({ ...form, params: params.with(index, changed) })}
          />
        ))}
      </Part>
      <Part
        title={t('bots.teach.review.steps')}
        aside={t('bots.teach.review.stepsKept', {
          kept: steps.filter(({ removed }) => !removed).length,
          total: steps.length,
        })}
        hint={t('bots.teach.review.stepsHint')}
      >
        <Problem>{showErrors && hasNoSteps(form) && t('bots.teach.review.error.noSteps')}</Problem>
        <ol>
          {steps.map((step, index) => (
            <Step
              key={step.id}
              n={index + 1}
              value={step}
              showErrors={showErrors}
              onChange={(changed) => onChange({ ...form, steps: steps.with(index, changed) })}
            />
          ))}
        </ol>
      </Part>
    </>
  );
}

function Param({ value: param, onChange, showErrors, isUsed }: Editing<SkillFormParam> & { isUsed: boolean }) {
  const t = useText();
  const { name, required, removed } = param;
  const text = (key: keyof typeof PARAM_TEXTS) => {
    const error = showErrors ? paramError(param, key, isUsed) : undefined;
    return {
      max: PARAM_TEXTS[key][0],
      value: param[key] ?? '',
      error: error && t(`bots.teach.review.error.${error}`),
      onChange: (typed: string) => onChange({ ...param, [key]: key === 'example' ? typed || null : typed }),
    };
  };
  return (
    <div className={`card ${removed && !isUsed ? 'opacity-60' : ''}`} role="group" aria-label={name}>
      <div className="row">
        <code className="accent cut">{name}</code>
        <span className="dim grow">{!removed && !isUsed && t('bots.teach.review.paramUnused')}</span>
        <Tick checked={required} disabled={removed} onChange={(on) => onChange({ ...param, required: on })}>
          {t('bots.teach.review.paramRequired')}
        </Tick>
        <Button
          title={t(removed ? 'bots.teach.review.paramRestoreTip' : 'bots.teach.review.paramRemoveTip')}
          onClick={() => onChange({ ...param, removed: !removed })}
        >
          {t(removed ? 'bots.teach.review.restore' : 'bots.teach.review.remove')}
        </Button>
      </div>
      {removed && !isUsed && <p>{t('bots.teach.review.paramRemoved')}</p>}
      {removed && isUsed && <CountedField {...text('example')} autoFocus label={t('bots.teach.review.paramFixed')} />}
      {!removed && (
        <div className="columns gap-3">
          <CountedField {...text('description')} label={t('bots.teach.review.paramDescription')} />
          <CountedField
            {...text('example')}
            label={t('bots.teach.review.paramExample')}
            hint={required ? undefined : t('bots.teach.review.paramDefaultHint')}
          />
        </div>
      )}
    </div>
  );
}

function Step({ value: step, onChange, showErrors, n }: Editing<SkillFormStep> & { n: number }) {
  const t = useText();
  const { removed, fixed } = step;
  const errors = showErrors ? stepErrors(step) : {};
  const line = (key: 'instruction' | 'fixed', label: string, placeholder: string) => {
    const error = errors[key];
    return (
      <>
        <input
          className="input input-compact"
          maxLength={TYPED_MAX}
          aria-label={label}
          aria-invalid={Boolean(error)}
          placeholder={placeholder}
          value={step[key] ?? ''}
          onChange={({ target }) => onChange({ ...step, [key]: target.value })}
        />
        <Problem>{error && t(`bots.teach.review.error.${error}`)}</Problem>
      </>
    );
  };
  const action = (
    <IconButton
      label={t(removed ? 'bots.teach.review.restoreStep' : 'bots.teach.review.removeStep', { n })}
      onClick={() => onChange({ ...step, removed: !removed })}
    >
      {removed ? <Undo2 className="icon" /> : <Trash2 className="icon" />}
    </IconButton>
  );
  return (
    <StepRow step={step} n={n} removed={removed} action={action}>
      {!removed && (
        <>
          {line(
            'instruction',
            t('bots.teach.review.instruction', { n }),
            t('bots.teach.review.instructionPlaceholder'),
          )}
          {canFixStep(step) && (
            <Tick
              title={t('bots.teach.review.keepTextTip')}
              checked={fixed !== null}
              onChange={(on) => onChange({ ...step, fixed: on ? '' : null })}
            >
              {t('bots.teach.review.keepText')}
            </Tick>
          )}
          {fixed !== null &&
            line('fixed', t('bots.teach.review.keepTextLabel', { n }), t('bots.teach.review.keepTextPlaceholder'))}
          {asksTeachPermission(step) && (
            <Tick
              title={t('bots.teach.review.allowConfirmTip')}
              checked={step.confirmAllowed}
              onChange={(confirmAllowed) => onChange({ ...step, confirmAllowed })}
            >
              {t('bots.teach.review.allowConfirm')}
            </Tick>
          )}
        </>
      )}
    </StepRow>
  );
}

export function SkillBotsPicker({ value: ids, onChange }: Omit<Editing<string[]>, 'showErrors'>) {
  const t = useText();
  const bots = useApp((state) => state.bots);
  return (
    <Part title={t('bots.teach.bots.title')} hint={t('bots.teach.bots.hint')}>
      {bots.length === 0 && <p className="dim">{t('bots.teach.bots.empty')}</p>}
      <div className="row wrap gap-x-5">
        {bots.map((bot) => (
          <Tick
            key={bot.id}
            checked={ids.includes(bot.id)}
            disabled={ids.length >= BOT_TEACH_MAX_BOTS && !ids.includes(bot.id)}
            onChange={(on) => onChange(on ? [...ids, bot.id] : ids.filter((id) => id !== bot.id))}
          >
            <BotAvatar bot={bot} size={20} />
            {bot.name}
          </Tick>
        ))}
      </div>
    </Part>
  );
}
