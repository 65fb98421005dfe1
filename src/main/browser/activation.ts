/** Opens a link of a page without running anything of the page: its address is checked, and then loaded. */
import { setTimeout as wait } from 'node:timers/promises';
import { HANDS_WORLD } from '../../runtime/hands.ts';
import type { ActivationFacts, ActivationTarget, TargetVerdict } from './page/contract.ts';
import { redactUrlForHistory } from './address.ts';
import type { BrowserPane, NavigationWatch } from './pane.ts';
import { CLICKABLES, pageFunction } from './pageScripts.ts';
import { say } from './texts.ts';

/** Decides which links may be opened without the agent's own decision. */
export interface Vetting {
  /** `href` is the address to open. */
  vetActivation(
    label: string,
    facts: ActivationFacts,
    pageUrl?: string,
  ): { autoActivatable: boolean; refusal: string | null; href: string };
  vetRedirectHop(url: string): { allowed: boolean; refusal: string | null };
}

export type Activation = { ok: true; url: string } | { ok: false; reason: string; moved: boolean };

const NAV_WATCH_SETTLE_MS = 400;
const NAV_WATCH_TAIL_MS = 10_000;

/** Looks at every address to which a vetted page leads on by itself. */
class LinkWatch implements NavigationWatch {
  refused: { url: string; refusal: string } | null = null;
  /** No longer looks after this time. */
  until = Infinity;
  readonly #vetting: Vetting;
  readonly #log: (line: string) => void;

  constructor(vetting: Vetting, log: (line: string) => void) {
    this.#vetting = vetting;
    this.#log = log;
  }

  allows(url: string): boolean {
    if (Date.now() > this.until) return true;
    const { allowed, refusal } = this.#vetting.vetRedirectHop(url);
    if (allowed) return true;
    this.refused ??= { url, refusal: refusal ?? 'refused' };
    if (this.until !== Infinity) {
      this.#log(say('navigationRefused', { reason: refusal ?? 'refused', url }));
    }
    return false;
  }
}

/** The checks are made again on what is there now, not on what was read before. */
export const activateVerified = async (
  pane: BrowserPane,
  target: ActivationTarget,
  vetting: Vetting | undefined,
): Promise<Activation> => {
  const refuse = (reason: string, moved = false): Activation => ({ ok: false, reason, moved });
  if (pane.closed) return refuse('no_pane');
  const script = `${pageFunction('clickables', 'verify')}(${CLICKABLES}, ${JSON.stringify(target)})`;
  const verdict: TargetVerdict | null = await pane
    .page()
    .run(script, HANDS_WORLD)
    .catch(() => null);
  if (!verdict) return refuse('verify_failed');
  if (!verdict.ok) return refuse(verdict.reason);
  const { label, facts, pageUrl } = verdict;
  if (facts.href !== target.href) return refuse('href_changed');
  const vetted = vetting?.vetActivation(label, facts, pageUrl);
  if (!vetting || !vetted?.autoActivatable) return refuse(vetted?.refusal ?? 'not_a_link');
  await pane.input.pointAt(target.x, target.y);
  return navigateVetted(pane, vetted.href, vetting);
};

const navigateVetted = async (pane: BrowserPane, url: string, vetting: Vetting): Promise<Activation> => {
  const watch = new LinkWatch(vetting, (line) => pane.appendLog(line));
  const urlBefore = pane.url;
  const committed = () => pane.page().url;
  try {
    const committedBefore = committed();
    const loaded = await pane.load(url, 'agent', watch);
    if (loaded.ok && !watch.refused) await wait(NAV_WATCH_SETTLE_MS); // some pages lead on at once
    if (watch.refused) {
      const moved = committed() !== committedBefore;
      if (!moved) pane.url = urlBefore;
      pane.appendLog(say('redirectRefused', { reason: watch.refused.refusal, url: watch.refused.url }));
      return { ok: false, reason: 'redirect_refused', moved };
    }
    if (!loaded.ok) return { ok: false, reason: 'navigate_failed', moved: false };
    if (pane.url !== url) pane.recordAction('navigate', redactUrlForHistory(pane.url));
    return { ok: true, url: pane.url };
  } catch {
    return { ok: false, reason: 'navigate_failed', moved: false }; // the pane was closed
  } finally {
    watch.until = Date.now() + NAV_WATCH_TAIL_MS;
  }
};
