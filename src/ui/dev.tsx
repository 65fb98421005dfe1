/**
 * The UI in any browser, over a fake bridge, with live reload: `npm run dev`. Not part of the app.
 *
 *   ?screen=squads      begins on that screen
 *   ?locale=pt-BR       in that language
 *   ?mission=receipts   with that mission in focus; ?mission= with none
 *   ?first              as on a first start
 *   ?stream=9           with nine panes that print without end
 *   ?cards=300          with a board of 300 cards that move
 *   ?desktop            while two bots control the computer
 *   ?degraded           with a context engine that cannot open its file
 *   ?phone=REMOTE_NOT_CONFIGURED   pairing a phone fails with that code; also REMOTE_VAULT_LOCKED
 *   ?kit                every shared control in every state
 */
import './style.css';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import { createRoot } from 'react-dom/client';
import { controlDesktop } from './fakeBridge/bots.ts';
import { degradedEngine } from './fakeBridge/knowledge.ts';
import { refuse } from './fakeBridge/fakeBridge.ts';
import { moveCards, streamPanes } from './fakeBridge/load.ts';
import { sampleBots } from './fakeBridge/sampleBots.ts';
import { sampleWebSessions } from './fakeBridge/webSessions.ts';
import { createSampleBridge } from './fakeBridge/sampleBridge.ts';
import { sampleSnapshot } from './fakeBridge/sample.ts';
import { firstRun } from './fakeBridge/setup.ts';
import { explainCutTexts } from './kit/cutTexts.ts';
import type { AppScreen } from './store/app.ts';

const query = new URLSearchParams(location.search);
const locale = query.get('locale') === 'pt-BR' ? 'pt-BR' : 'en';
const snapshot: AppSnapshot = {
  ...sampleSnapshot,
  ...sampleBots,
  ...sampleWebSessions,
  settings: { ...sampleSnapshot.settings, locale },
};
const phoneFailure = query.get('phone');
const bridge = createSampleBridge(query.has('first') ? firstRun(snapshot) : snapshot, {
  ...(query.has('degraded') && degradedEngine),
  ...(phoneFailure && { 'remote:pairing:start': () => refuse(phoneFailure, 'As the address asks.') }),
});
bridge.install(); // before the modules that look for it
Object.assign(globalThis, { bridge }); // for the console: bridge.push('state:patch', …)

explainCutTexts();
const root = createRoot(document.getElementById('root')!);
if (query.has('kit')) {
  const [{ KitPage }, { setLocale }] = await Promise.all([import('./kit/KitPage.tsx'), import('./texts.ts')]);
  setLocale(locale);
  root.render(<KitPage />);
} else {
  const [{ App }, { useApp }] = await Promise.all([import('./App.tsx'), import('./store/app.ts')]);
  root.render(<App />);
  const stop = useApp.subscribe(({ ready, setActiveMission, setScreen }) => {
    if (!ready) return;
    stop();
    const mission = query.get('mission');
    if (mission !== null) setActiveMission(mission || null);
    const screen = query.get('screen');
    if (screen) setScreen(screen as AppScreen);
    if (query.has('stream')) streamPanes(bridge, Number(query.get('stream')) || undefined);
    if (query.has('desktop')) controlDesktop((event) => bridge.push('bots:event', event));
    if (query.has('cards')) moveCards(bridge, Number(query.get('cards')) || undefined);
  });
}
