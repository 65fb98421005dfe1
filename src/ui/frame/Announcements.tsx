import { missionStopped } from '@halvek/shared/domain/mission';
import { useShallow } from 'zustand/react/shallow';
import { useApp } from '../store/app.ts';
import { useIsBotAsking, useIsLoginWaiting } from '../store/selectors.ts';
import { useText } from '../texts.ts';

/**
 * What calls for the person or has ended, on whatever screen they are. The eye sees it by its colours; a screen reader
 * says each line as it appears.
 */
export function Announcements() {
  const t = useText();
  const missions = useApp((state) => state.missions).filter(({ archived }) => !archived);
  const cards = useApp((state) => state.boardCards);
  // A flat record: the figures of panes change many times a minute, and redraw nothing here.
  const panes = useApp(
    useShallow((state) =>
      Object.fromEntries(
        state.panes.flatMap(({ label, status }) =>
          status === 'waiting_for_input' || status === 'error' ? [[label, status]] : [],
        ),
      ),
    ),
  );
  const isAmongBots = useApp((state) => state.screen === 'bots'); // which says itself who asks whom
  const isBotAsking = useIsBotAsking() && !isAmongBots;
  const isLoginWaiting = useIsLoginWaiting();
  const unfinished = new Set(missions.filter(({ finishedAt }) => finishedAt === null).map(({ id }) => id));
  const lines = [
    ...Object.entries(panes).map(([label, status]) => `${label}: ${t(`pane.status.${status}`)}`),
    ...cards
      .filter(({ missionId }) => unfinished.has(missionId))
      .flatMap(({ title, questions }) =>
        questions.flatMap(({ text, status }) => (status === 'open' ? [`${title}: ${text}`] : [])),
      ),
    ...missions
      .filter(missionStopped)
      .filter(({ finishedAt }) => finishedAt === null || finishedAt > performance.timeOrigin)
      .map(({ name, status }) => `${name}: ${t(`missions.status.${status}`)}`),
    ...(isBotAsking ? [`${t('workspacebar.bots')} · ${t('workspacebar.needsYou')}`] : []),
    ...(isLoginWaiting ? [`${t('workspacebar.webSessions')} · ${t('webSessions.login.panelTitle')}`] : []),
  ];
  return (
    <div className="hidden-text" aria-live="polite">
      {[...new Set(lines)].map((line) => (
        <p key={line}>{line}</p>
      ))}
    </div>
  );
}
