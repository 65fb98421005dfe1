/** Fills the store from the main process, and keeps it in step. */
import { acquireBotsLiveSync } from './bots/index.ts';
import { subscribeAllPaneEvents } from './cockpit/index.ts';
import { createPaneEventCoalescer } from './coalescePaneEvents.ts';
import { loadScreen } from './screens.ts';
import { useApp } from './store/app.ts';
import { keepMissionInWorkspace } from './store/missionInFocus.ts';
import { subscribeWebSessions } from './webSessions/index.ts';

/** The state counts at once. The catalogue and the billing follow: a slow agent program must not hold up the start. */
export const load = async (): Promise<void> => {
  const { hydrate, setCatalog, setBilling } = useApp.getState();
  let snapshot = await evu.app.snapshot();
  if (!snapshot.onboarded) {
    await loadScreen('onboarding');
    snapshot = await evu.app.snapshot(); // or what was pushed meanwhile would be lost
  }
  hydrate(snapshot);
  const later = [evu.app.catalog().then(setCatalog), evu.app.claudeBilling().then(setBilling)];
  for (const part of later) part.catch((error: unknown) => console.error(error)); // their readers live without them
};

/** The main process describes the catalogue in the language that is set, and with the agents as this machine can run them. */
const renewCatalog = () =>
  useApp.subscribe(({ settings, clis, setCatalog }, before) => {
    if (before.settings && (settings?.locale !== before.settings.locale || clis !== before.clis))
      evu.app.catalog().then(setCatalog, console.error);
  });

export const subscribe = (): (() => void) => {
  const { applyPaneEvents, upsertMission, upsertTask, patch } = useApp.getState();
  const subscriptions = [
    subscribeAllPaneEvents(createPaneEventCoalescer(applyPaneEvents)),
    subscribeWebSessions(),
    acquireBotsLiveSync(),
    evu.events.onMissionUpdate(upsertMission),
    evu.events.onTaskUpdate(upsertTask),
    evu.events.onStatePatch(patch),
    keepMissionInWorkspace(),
    renewCatalog(),
  ];
  return () => {
    for (const end of subscriptions) end();
  };
};
