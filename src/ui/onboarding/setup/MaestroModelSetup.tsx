import { VendorAdapterId } from '@halvek/shared/domain/adapter';
import { type CliInfo, isCliUsable } from '@halvek/shared/domain/cliInfo';
import { adapterBackend } from '@halvek/shared/domain/maestroBackend';
import { type ModelOption, modelsForAdapter } from '@halvek/shared/domain/modelCatalog';
import { Check, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { moveByArrowKeys } from '../../kit/arrowKeys.ts';
import { Badge, Button } from '../../kit/index.ts';
import { BACKEND_LABEL, TIER_ACCENT } from '../../settings/maestro/maestroChoice.ts';
import { bestForIn } from '../../settings/maestro/modelWords.ts';
import { useApp } from '../../store/app.ts';
import { useModelOptions } from '../../store/selectors.ts';
import { useText } from '../../texts.ts';
import { useTour } from '../tour.ts';
import { AnswerError } from './AnswerError.tsx';
import { SetupStep } from './SetupStep.tsx';
import { useAnswer } from './useAnswer.ts';

/** The model that plans and delegates, among those that this machine can run. */
export function MaestroModelSetup() {
  const t = useText();
  const clis = useClis();
  const [selected, setSelected] = useState<ModelOption | null>(null);
  const { answer, saving, failed } = useAnswer();
  useModelOptions(); // the lists follow what the CLIs report

  const finish = async (model: ModelOption | null) => {
    const saved = await answer({
      ...(model && { maestro: adapterBackend(model.adapter)!, maestroModel: model.id }),
      onboardingTour: { maestroModelStepDone: true },
    });
    if (saved) useTour.setState({ maestroModelStepDone: true }); // its next write repeats it
  };

  const groups = [...VendorAdapterId.options, 'evu' as const].flatMap((adapter) => {
    const cli = clis?.find((info) => info.adapter === adapter);
    const models = modelsForAdapter(adapter);
    const usable = cli !== undefined && isCliUsable(cli);
    return models.length > 0 ? [{ adapter, cli, models, usable }] : [];
  });
  const tabStop = selected ?? groups.find(({ usable }) => usable)?.models[0];
  return (
    <SetupStep title={t('modelSetup.title')} subtitle={t('modelSetup.subtitle')}>
      {clis ? (
        <div
          className="model-groups"
          role="radiogroup"
          aria-label={t('modelSetup.title')}
          onKeyDown={(event) => moveByArrowKeys(event)?.click()}
        >
          {groups.map(({ adapter, cli, models, usable }) => (
            <section key={adapter}>
              <h2 className="row">
                {BACKEND_LABEL[adapterBackend(adapter)!]}
                {!usable && (
                  <span className="row gap-1 text-11 font-normal text-dim">
                    <X className="icon icon-12" />
                    {cli?.installed ? t('modelSetup.needsSetup') : t('modelSetup.notInstalled')}
                  </span>
                )}
              </h2>
              {models.map((model) => (
                <ModelRow
                  key={model.id}
                  model={model}
                  selected={model.id === selected?.id}
                  disabled={!usable}
                  isTabStop={model.id === tabStop?.id}
                  onSelect={() => setSelected(model)}
                />
              ))}
            </section>
          ))}
        </div>
      ) : (
        <p className="dim" role="status">
          {t('modelSetup.detecting')}
        </p>
      )}
      <div className="row">
        <Button
          variant="primary"
          size="md"
          className="grow"
          disabled={!selected || saving}
          onClick={() => finish(selected)}
        >
          {t('modelSetup.confirm')}
        </Button>
        <Button size="md" disabled={saving} onClick={() => finish(null)}>
          {t('modelSetup.skip')}
        </Button>
      </div>
      {failed && <AnswerError />}
    </SetupStep>
  );
}

/** Null while they are looked for. After a failure none counts as installed, and the step can be skipped. */
const useClis = (): CliInfo[] | null => {
  const [clis, setClis] = useState<CliInfo[] | null>(null);
  useEffect(() => {
    evu.app.detectClis().then(
      (found) => {
        setClis(found);
        useApp.getState().setClis(found); // the settings need not look for them again
      },
      () => setClis([]),
    );
  }, []);
  return clis;
};

interface ModelRowProps {
  model: ModelOption;
  selected: boolean;
  disabled: boolean;
  isTabStop: boolean;
  onSelect: () => void;
}

function ModelRow({ model, selected, disabled, isTabStop, onSelect }: ModelRowProps) {
  const t = useText();
  const { label, tier, cost } = model;
  return (
    <button
      type="button"
      role="radio"
      className="model-row"
      aria-checked={selected}
      disabled={disabled}
      tabIndex={isTabStop ? 0 : -1}
      onClick={onSelect}
    >
      <span className="model-check">{selected && <Check className="icon accent" />}</span>
      <span className={selected ? 'accent' : 'ink'}>{label}</span>
      <Badge accent={TIER_ACCENT[tier]} className="uppercase">
        {t(`home.economy.tier.${tier}`)}
      </Badge>
      <span className="label">{t(`modelSetup.cost.${cost}`)}</span>
      <small>{bestForIn(t.locale, model)}</small>
    </button>
  );
}
