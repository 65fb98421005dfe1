import type { Mission } from '@halvek/shared/domain/mission';
import { MessageCircleQuestionMark, Trash2 } from 'lucide-react';
import { memo, useRef } from 'react';
import { RequestButton, StatusDot, useHandOnFocus, useTwoClicks } from '../../kit/index.ts';
import { deleteMission } from '../../store/missions.ts';
import { useText } from '../../texts.ts';

interface MissionRowProps {
  mission: Mission;
  paneCount: number;
  /** One of its agents waits for an answer. */
  waiting: boolean;
  active: boolean;
  /** Its panes are on the screen. */
  inView: boolean;
  onClick: (missionId: string) => void;
}

export const MissionRow = memo(function MissionRow(props: MissionRowProps) {
  const { mission, paneCount, waiting, active, inView, onClick } = props;
  const t = useText();
  const status = t(`missions.status.${mission.status}`);
  const row = useRef<HTMLLIElement>(null);
  useHandOnFocus(row);
  const { armed, press, disarm } = useTwoClicks(() => deleteMission(mission.id));
  return (
    <li
      ref={row}
      className={`mission ${active ? 'is-active' : ''} ${inView ? 'is-in-view' : ''}`}
      onPointerLeave={disarm}
    >
      <button type="button" aria-current={active || undefined} onClick={() => onClick(mission.id)}>
        <StatusDot status={mission.status} />
        <span className="cut grow" title={`${mission.name}: ${status}`}>
          {mission.name}
        </span>
        <span className="hidden-text">: {status}</span>
        {waiting && (
          <span
            role="img"
            className="warn"
            title={t('pane.status.waiting_for_input')}
            aria-label={t('pane.status.waiting_for_input')}
          >
            <MessageCircleQuestionMark className="icon icon-12" />
          </span>
        )}
        <span className="count">{paneCount > 0 && paneCount}</span>
      </button>
      <RequestButton
        small
        danger
        className={`mission-bin ${armed ? 'is-armed' : ''}`}
        label={armed ? t('missions.deleteConfirm') : t('missions.delete')}
        title={armed ? t('missions.deleteConfirm') : t('missions.deleteHint')}
        icon={<Trash2 className="icon icon-12" />}
        request={press}
        onBlur={disarm}
      />
    </li>
  );
});
