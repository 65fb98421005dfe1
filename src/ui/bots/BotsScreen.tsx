import { useEffect, useRef, useState } from 'react';
import { Button, Dialog, useContainerWidth } from '../kit/index.ts';
import { useApp } from '../store/app.ts';
import { Announcement } from './Announcement.tsx';
import { BotsRail } from './BotsRail.tsx';
import { BotBuilder } from './builder/BotBuilder.tsx';
import { BotChat } from './chat/BotChat.tsx';
import { BotGallery } from './gallery/BotGallery.tsx';
import { BotsEmptyState } from './gallery/BotsEmptyState.tsx';
import { DelegationInspector } from './panels/DelegationInspector.tsx';
import { LiveRunPanel } from './panels/LiveRunPanel.tsx';
import { BotSchedules } from './schedules/BotSchedules.tsx';
import { openGallery, resolvePendingNav, useBots } from './store/bots.ts';
import { useBot, useBotsBoot } from './store/roster.ts';
import { TeachScreen } from './teach/TeachScreen.tsx';
import { useText } from './texts.ts';

/** From these widths of the screen's own box, the rail has icons, and then names. Below both, panels are drawers. */
const ICONS_FROM = 896;
const NAMES_FROM = 1152;
/** Below this, a run that is followed and the inspector would leave no room for the chat: the inspector lies over the run. */
const BOTH_PANELS_FROM = 1560;

/** The bots and the talks with them. */
export function BotsScreen() {
  const box = useRef<HTMLDivElement>(null);
  const width = useContainerWidth(box);
  const narrow = width < ICONS_FROM;
  const { state, reload } = useBotsBoot();
  const bots = useApp((app) => app.bots);
  const view = useBots((store) => store.view);
  const builder = useBots((store) => store.builder);
  const follow = useBots((store) => store.follow);
  const inspectorRunId = useBots((store) => store.inspectorRunId);
  const bot = useBot(useBots((store) => store.botId));
  const [teaching, setTeaching] = useState(false);
  useEffect(() => useBots.subscribe((store) => store.view !== 'gallery' && setTeaching(false)), []);

  const shown = () => {
    if (view === 'gallery') {
      if (teaching) return <TeachScreen onClose={() => setTeaching(false)} />;
      if (state === 'ready' && bots.length === 0) return <BotsEmptyState />;
      return <BotGallery state={state} onRetry={reload} onTeach={() => setTeaching(true)} />;
    }
    if (builder && (bot || builder.mode === 'create'))
      return <BotBuilder key={builder.opening} bot={bot} prefill={builder.prefill} />;
    if (!bot) return state !== 'loading' && <Deleted />;
    return view === 'schedules' ? <BotSchedules bot={bot} narrow={narrow} /> : <BotChat bot={bot} narrow={narrow} />;
  };
  return (
    <div ref={box} className="bots" data-width={narrow ? 'narrow' : width < NAMES_FROM ? 'icons' : 'full'}>
      {!narrow && (bots.length > 0 || state === 'loading') && (
        <BotsRail bots={bots} loading={state === 'loading'} onLeave={() => setTeaching(false)} />
      )}
      <div className="bots-view">{shown()}</div>
      {follow && <LiveRunPanel key={follow.conversationId} follow={follow} />}
      {view === 'chat' && bot && inspectorRunId && (
        <DelegationInspector
          root={bot}
          runId={inspectorRunId}
          drawer={narrow}
          coversRun={!narrow && follow !== null && width < BOTH_PANELS_FROM}
        />
      )}
      <LeaveDirtyDialog />
      <Announcement />
    </div>
  );
}

function Deleted() {
  const t = useText();
  return (
    <div className="empty grow" role="status">
      <b>{t('bots.chat.error.deleted')}</b>
      <Button variant="outline" onClick={openGallery}>
        {t('bots.rail.all')}
      </Button>
    </div>
  );
}

function LeaveDirtyDialog() {
  const t = useText();
  if (!useBots((state) => state.pendingNav)) return null;
  const stay = () => resolvePendingNav(false);
  const footer = (
    <>
      <Button onClick={() => resolvePendingNav(true)}>{t('bots.builder.leave.discard')}</Button>
      <Button variant="primary" onClick={stay}>
        {t('bots.builder.leave.stay')}
      </Button>
    </>
  );
  return (
    <Dialog title={t('bots.builder.leave.title')} onClose={stay} footer={footer}>
      <p>{t('bots.builder.leave.body')}</p>
    </Dialog>
  );
}
