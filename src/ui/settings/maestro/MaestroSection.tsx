import { resolveMaestroBackend } from '@halvek/shared/domain/maestroBackend';
import type { Settings } from '@halvek/shared/ipc/settings';
import { TriangleAlert } from 'lucide-react';
import { Badge, Choice, Row, Section } from '../../kit/index.ts';
import { useModelOptions } from '../../store/selectors.ts';
import { type Lookup, useText } from '../../texts.ts';
import { ChoiceRow } from '../fields.tsx';
import { useKnownClis } from '../knownClis.ts';
import { save } from '../../store/settings.ts';
import {
  BACKEND_LABEL,
  maestroModelChoices,
  maestroOptionAvailability,
  type MaestroResolutionLine,
  maestroResolutionLine,
  nextMaestroModel,
  nextMaestroSetting,
  TIER_ACCENT,
} from './maestroChoice.ts';
import { bestForIn } from './modelWords.ts';

/** Who plans and delegates: the program and its model. */
export function MaestroSection({ settings: { maestro, maestroModel } }: { settings: Settings }) {
  const t = useText();
  const clis = useKnownClis();
  useModelOptions(); // the choices below follow what the CLIs report
  const line = maestroResolutionLine(maestro, clis, maestroModel);
  const { backend } = resolveMaestroBackend(maestro, clis, maestroModel);
  const models = maestroModelChoices(backend, clis, maestroModel);
  return (
    <Section title={t('settings.maestro')} hint={t('settings.maestroHint')}>
      <Row label={t('settings.maestroCli')}>
        <Choice
          label={t('settings.maestroCli')}
          options={maestroOptionAvailability(clis).map(({ value, available }) => ({
            value,
            label: value === 'auto' ? t('settings.maestroAuto') : BACKEND_LABEL[value],
            ...(!available && { disabled: true, title: t('settings.cliUnavailableTooltip') }),
          }))}
          value={maestro}
          onChange={(value) => {
            const next = resolveMaestroBackend(value, clis).backend;
            return save({ maestro: value, maestroModel: nextMaestroModel(maestroModel, next) });
          }}
        />
        {clis.length > 0 && line.kind !== 'none' && (
          <p className={`row mt-2 ${line.kind === 'auto' ? 'faint' : 'warn'}`} role="status">
            {line.kind !== 'auto' && <TriangleAlert className="icon icon-12" />}
            {lineText(line, t)}
          </p>
        )}
      </Row>
      {models.length > 0 && (
        <ChoiceRow
          label={t('settings.maestroModel')}
          options={[
            { value: null, label: t('settings.maestroModelDefault') },
            ...models.map(({ id, label, tier, backend: own, foreign, bestFor }) => ({
              value: id,
              title: bestForIn(t.locale, { bestFor }),
              label: (
                <span className="model-choice row gap-1.5">
                  {label}
                  {foreign && <Badge>{BACKEND_LABEL[own]}</Badge>}
                  <Badge accent={TIER_ACCENT[tier]} className="uppercase">
                    {t(`home.economy.tier.${tier}`)}
                  </Badge>
                </span>
              ),
            })),
          ]}
          value={maestroModel}
          onChange={(model) => save({ maestro: nextMaestroSetting(model, maestro, clis), maestroModel: model })}
        />
      )}
    </Section>
  );
}

const lineText = (line: Exclude<MaestroResolutionLine, { kind: 'none' }>, t: Lookup): string => {
  switch (line.kind) {
    case 'auto':
      return t('settings.maestroAutoResolved', { backend: BACKEND_LABEL[line.backend] });
    case 'fallback':
      return t('settings.maestroFallback', {
        requested: BACKEND_LABEL[line.requested],
        backend: BACKEND_LABEL[line.backend],
      });
    case 'explicit-unavailable':
      return t('settings.maestroExplicitUnavailable', { backend: BACKEND_LABEL[line.backend] });
    default:
      return t('settings.maestroUnavailable');
  }
};
