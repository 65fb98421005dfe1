import type { HalvekCommandRequest } from '@halvek/shared/ipc/halvek';
import { lazy, Suspense, useEffect, useState } from 'react';
import { useApp } from '../store/app.ts';
import { loadVoiceBackend } from '../voice/backend.ts';
import { useHalvek } from './store.ts';

const Hud = lazy(async () => ({ default: (await import('./overlay/Hud.tsx')).Hud }));

const Question = lazy(async () => ({ default: (await import('./Question.tsx')).Question }));

const answerRequest = async ({ requestId, commands }: HalvekCommandRequest) => {
  const { runCommands } = await import('./commands.ts');
  await evu.halvek.commandResult({ requestId, results: await runCommands(commands) });
};

/** As if it had been dictated, but nothing is spoken. */
const run = async (text: string) => (await import('./run.ts')).runHalvekTranscript(text);

/** The assistant that floats above every screen. Its agent's commands are carried out also while it is switched off. */
export function HalvekOverlay() {
  const isAsked = useHalvek(({ question }) => question !== null);
  const [hasAsked, setHasAsked] = useState(false);
  if (isAsked && !hasAsked) setHasAsked(true);
  const isEnabled = useApp(({ settings }) => settings?.voiceEnabled || settings?.maestroVoiceEnabled);
  useEffect(() => {
    void loadVoiceBackend();
    Reflect.set(window, '__halvek', { run });
    const subscriptions = [
      evu.halvek.onCommand((request) => void answerRequest(request).catch(console.error)),
      evu.halvek.onQuestion(({ question }) => useHalvek.setState({ question })),
      evu.halvek.onAgentState((agentState) => useHalvek.setState({ agentState })),
    ];
    return () => {
      Reflect.deleteProperty(window, '__halvek');
      for (const end of subscriptions) end();
    };
  }, []);
  return (
    <Suspense>
      {isEnabled && <Hud />}
      {hasAsked && <Question />}
    </Suspense>
  );
}
