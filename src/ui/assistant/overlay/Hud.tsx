import { Mic, Minimize2, Square, VolumeX } from 'lucide-react';
import { Button, IconButton } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { type OrbState, VoiceOrb } from '../../voice/VoiceOrb.tsx';
import { saveHalvekPrefs, useHalvek } from '../store.ts';
import { useText } from '../texts.ts';
import { useAssistant } from './useAssistant.ts';
import { useDrag } from './useDrag.ts';

/** The smaller ones are for its place in the folded sidebar. */
const COLLAPSED_ORB = [72, 36] as const;
const EXPANDED_ORB = [200, 112] as const;

type Assistant = ReturnType<typeof useAssistant>;
type Shared = ReturnType<typeof useHalvek.getState>;

const orbOf = (
  { live, narration, reply }: Assistant,
  { dictation }: Shared,
): { state: OrbState; analyser: AnalyserNode | null } => {
  if (live.state === 'speaking') return { state: 'speaking', analyser: live.playbackAnalyser };
  if (live.state !== 'idle')
    return { state: live.state === 'error' ? 'idle' : 'listening', analyser: live.micAnalyser };
  if (dictation?.state === 'recording' || dictation?.state === 'transcribing') {
    return { state: 'listening', analyser: dictation.analyser };
  }
  const voice = narration.current ? narration : reply;
  return { state: voice.current ? 'speaking' : 'idle', analyser: voice.analyser };
};

const statusOf = ({ live, narration, reply }: Assistant, { dictation, executing, agentState }: Shared) => {
  if (live.state !== 'idle') return `live.${live.state}` as const;
  if (dictation?.state === 'recording') return 'listening';
  if (dictation?.state === 'transcribing') return 'transcribing';
  if (executing)
    return agentState?.status === 'starting' || agentState?.status === 'thinking' ? 'thinking' : 'executing';
  return narration.current || reply.current ? 'speaking' : 'idle';
};

export function Hud() {
  const t = useText();
  const assistant = useAssistant();
  const shared = useHalvek();
  const { live, dictation, error, narration, hush } = assistant;
  const { collapsed, lastRun } = shared;
  const missionName = useApp((state) => state.missions.find(({ id }) => id === state.activeMissionId)?.name);
  const toggle = () => saveHalvekPrefs({ collapsed: !collapsed });
  const { props, position, isDragging } = useDrag(toggle);
  const isSmall = useApp((state) => state.sidebarCollapsed) && !position;

  const orb = orbOf(assistant, shared);
  const status = t(`halvek.${statusOf(assistant, shared)}`);
  const said = live.state === 'idle' ? lastRun : { transcript: live.userTranscript, reply: live.assistantTranscript };
  const look = [
    collapsed ? 'is-collapsed' : 'is-expanded',
    position ? '' : 'is-anchored',
    isSmall ? 'is-small' : '',
    isDragging ? 'is-dragging' : '',
  ].join(' ');
  return (
    <div
      {...props}
      className={`hud is-${orb.state} ${look}`}
      style={position ? { left: position.x, top: position.y } : undefined}
      role="group"
      tabIndex={0}
      aria-label={t(collapsed ? 'halvek.expand' : 'halvek.collapse')}
      title={collapsed ? `${status} — ${t('halvek.expand')}` : undefined}
      onKeyDown={(event) => {
        if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return;
        event.preventDefault();
        toggle();
      }}
    >
      <VoiceOrb {...orb} size={(collapsed ? COLLAPSED_ORB : EXPANDED_ORB)[isSmall ? 1 : 0]} />
      {!collapsed && (
        <div className="grid w-full grid-cols-1 gap-1 text-12" aria-live="polite">
          <div className="truncate text-11 text-dim">
            {narration.current?.missionName ?? missionName ?? t('halvek.noMission')}
          </div>
          <b className="text-13 font-medium">{status}</b>
          {said?.transcript && (
            <div className="truncate text-dim" title={said.transcript}>
              “{said.transcript}”
            </div>
          )}
          {said?.reply && (
            <div className="line-clamp-3" title={said.reply}>
              {said.reply}
            </div>
          )}
          {error && <div className="text-error">{error}</div>}
          {dictation.isKept && (
            <Button size="xs" className="justify-self-start" onClick={dictation.retry}>
              {t('voice.retry')}
            </Button>
          )}
        </div>
      )}
      <div className="flex gap-2">
        <Microphone {...assistant} />
        {!collapsed && narration.current && (
          <IconButton label={t('halvek.stop')} onClick={hush}>
            <VolumeX className="icon" />
          </IconButton>
        )}
        {!collapsed && (
          <IconButton label={t('halvek.collapse')} onClick={toggle}>
            <Minimize2 className="icon" />
          </IconButton>
        )}
      </div>
    </div>
  );
}

function Microphone({ live, dictation, prefersLive, summon }: Assistant) {
  const t = useText();
  const isLive = live.state !== 'idle';
  const isOpen = isLive || dictation.state === 'recording';
  const isWaiting = live.state === 'connecting' || dictation.state === 'transcribing';
  const label = isOpen
    ? t(isLive ? 'halvek.live.stop' : 'halvek.listening')
    : t(prefersLive ? 'halvek.live.summon' : 'halvek.summon');
  const look = isOpen ? 'animate-pulse text-error' : dictation.error ? 'text-error' : isWaiting ? '' : 'is-resting';
  return (
    <IconButton label={label} title={dictation.error || label} className={look} onClick={summon}>
      {isWaiting ? (
        <i className="spinner" />
      ) : isOpen ? (
        <Square className="icon fill-current" />
      ) : (
        <Mic className="icon" />
      )}
    </IconButton>
  );
}
