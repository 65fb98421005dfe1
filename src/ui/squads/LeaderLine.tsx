import { isCliUsable } from '@halvek/shared/domain/cliInfo';
import { backendForModel } from '@halvek/shared/domain/maestroBackend';
import { findModelOption } from '@halvek/shared/domain/modelCatalog';
import type { MissionLeaderInput } from '@halvek/shared/ipc/records';
import { useQuery } from '../kit/index.ts';
import { BACKEND_LABEL } from '../settings/maestro/maestroChoice.ts';
import { useApp } from '../store/app.ts';
import { useText } from '../texts.ts';

const labelOf = (model: string) => findModelOption(model)?.label ?? model;

/** Which program and model will lead the mission, and why not the squad's own choice. */
export function LeaderLine(choices: MissionLeaderInput) {
  const t = useText();
  const ready = useApp((state) => state.clis.map((cli) => `${cli.adapter} ${isCliUsable(cli)}`).join());
  // Nobody to lead it is the refusal of the start.
  const { data, error } = useQuery('leader', () => evu.mission.leader(choices), `${ready} ${JSON.stringify(choices)}`);
  if (!data || error) return null;
  const { backend, model, leftOut } = data;
  const leader = [BACKEND_LABEL[backend], ...(model ? [labelOf(model)] : [])].join(', ');
  const other = leftOut && backendForModel(leftOut.model);
  return (
    <span>
      {t('squads.leader', { leader })}
      {leftOut && (
        <span className="warn">
          {' '}
          {leftOut.why === 'pool' || !other
            ? t('squads.leaderNotReleased', { model: labelOf(leftOut.model) })
            : t('squads.leaderElsewhere', { model: labelOf(leftOut.model), program: BACKEND_LABEL[other] })}
        </span>
      )}
    </span>
  );
}
