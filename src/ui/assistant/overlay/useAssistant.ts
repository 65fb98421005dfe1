/** The assistant's ears and voices, and what a summon does with them. */
import { useEffect, useEffectEvent, useState } from 'react';
import { useApp } from '../../store/app.ts';
import { useVoiceBackend } from '../../voice/backend.ts';
import { chosenLoudspeaker, Narration, silent } from '../../voice/narration.ts';
import { useDictation } from '../../voice/useDictation.ts';
import { useAnyDictationActive } from '../../voice/useVoiceDictation.ts';
import { LiveConversation, notLive } from '../live/conversation.ts';
import { buildHalvekContext, runHalvekTranscript } from '../run.ts';
import { saveHalvekPrefs, useHalvek } from '../store.ts';
import { currentText } from '../texts.ts';
import { usePublishedDictation } from '../usePublishedDictation.ts';

const OVERLAY_DICTATION_OWNER = 'halvek-overlay';
const LAST_RUN_MS = 6000;

const isSummonShortcut = ({ ctrlKey, metaKey, shiftKey, altKey, key }: KeyboardEvent) =>
  (ctrlKey || metaKey) && shiftKey && !altKey && key.toLowerCase() === 'j';

export const useAssistant = () => {
  const hearsVoice = useApp(({ settings }) => settings?.voiceEnabled === true);
  const narrates = useApp(({ settings }) => settings?.maestroVoiceEnabled === true);
  const prefersLive = useApp(({ settings }) => settings?.halvekVoiceMode === 'realtime');
  const hasBackend = useVoiceBackend((state) => state.hasBackend);
  const isAnyoneDictating = useAnyDictationActive();
  const executing = useHalvek((state) => state.executing);
  const lastRun = useHalvek((state) => state.lastRun);

  const [narration, showNarration] = useState(silent);
  const [reply, showReply] = useState(silent);
  const [live, showLive] = useState(notLive);
  const [{ narrator, replier, conversation, hush }] = useState(() => {
    const voices = { narrator: new Narration(showNarration, chosenLoudspeaker), replier: new Narration(showReply) };
    const stopBoth = () => Object.values(voices).forEach(({ stop }) => stop());
    return { ...voices, conversation: new LiveConversation(showLive), hush: stopBoth };
  });
  const isLive = live.state !== 'idle';

  const [failure, setFailure] = useState('');
  const dictation = useDictation((said) => {
    if (!said.trim()) return;
    runHalvekTranscript(said.trim()).then(
      ({ say }) => useApp.getState().settings?.maestroVoiceEnabled && replier.say({ text: say }),
      () => setFailure(currentText()('halvek.failed')),
    );
  });
  usePublishedDictation(OVERLAY_DICTATION_OWNER, dictation);

  const summon = async () => {
    saveHalvekPrefs({ collapsed: false });
    setFailure('');
    if (isLive) return conversation.stop();
    if (dictation.state === 'recording') return dictation.stop();
    dictation.reset();
    if (dictation.state === 'transcribing') return;
    hush();
    conversation.stop(); // forgets why the last one failed
    if (!prefersLive || (await conversation.start(buildHalvekContext)) === 'unavailable') await dictation.start();
  };
  const onSummon = useEffectEvent(() => void summon());

  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (!isSummonShortcut(event)) return;
      event.preventDefault();
      event.stopPropagation(); // or a terminal would get it as well
      if (!event.repeat) onSummon();
    };
    addEventListener('keydown', onKeyDown, { capture: true });
    useHalvek.setState({ stopNarration: hush });
    return () => {
      removeEventListener('keydown', onKeyDown, { capture: true });
      useHalvek.setState({ stopNarration: null });
      conversation.stop();
      hush();
    };
  }, [conversation, hush]);

  useEffect(() => {
    if (!narrates || isLive) return;
    const unsubscribe = evu.events.onVoiceAnnounce(narrator.say);
    return () => {
      unsubscribe();
      narrator.stop();
    };
  }, [narrates, isLive, narrator]);

  // The wake listener never hears the assistant's own voice, and shares the microphone with nobody.
  const isQuiet = !isLive && !isAnyoneDictating && !narration.current && !reply.current && !executing;
  const awaitsName = hearsVoice && hasBackend === true && isQuiet;
  useEffect(() => {
    if (!awaitsName) return;
    const end = new AbortController();
    import('../wake/listener.ts')
      .then(({ listenForName }) => listenForName(() => onSummon(), end.signal))
      .catch(() => {}); // without a microphone: the person hears of that when they ask for it
    return () => end.abort();
  }, [awaitsName]);

  const isReplying = reply.current !== null;
  useEffect(() => {
    if (!lastRun || isReplying) return;
    const timer = setTimeout(() => useHalvek.setState({ lastRun: null }), LAST_RUN_MS);
    return () => clearTimeout(timer);
  }, [lastRun, isReplying]);

  return {
    live,
    dictation,
    error: live.error || dictation.error || failure,
    narration,
    reply,
    prefersLive,
    summon,
    hush,
  };
};
