/** What a decided step may never touch. A false match costs one step that the bot then takes itself. */
import { firstFound, foldFlat, labelRefusal, skeleton, skeletonsForMatch } from '../../actionSafety/folding.ts';
import { list } from '../../actionSafety/payment.ts';
import { collapsedMatcher, type Matcher, spanMatcher, wordReadings } from '../../actionSafety/readings.ts';
import { matchesDestructiveLabel, MIXED_SCRIPT } from '../../actionSafety/terms.ts';
import type { Scene } from '../bots/scene.ts';
import type { DesktopElement, DesktopWindow } from '../contract.ts';

const DESKTOP_ACTIONABLE_ROLES = list('button, menuitem, tab, link, listitem, treeitem, checkbox, radio');
const WINDOW_WITHHELD_TITLE =
  /\b(halvek\s*evu|password|senha|keychain|keepass|bitwarden|1password|lastpass|credential|credencia)/i;
/** How far a control may move between its choice and its click, in pixels. */
const BOUNDS_TOLERANCE = 2;

const DESKTOP_DESTRUCTIVE_TERMS =
  list(`format, formatar, send, enviar, envie, submit, submeter, publish, publicar, post, postar, discard, descartar,
  don't save, dont save, do not save, nao salvar, close without saving, fechar sem salvar, uninstall, desinstalar,
  shut down, shutdown, desligar, restart, reiniciar, reboot, log off, sign off, empty trash, esvaziar lixeira,
  move to trash, move to bin, mover para lixeira, mover para a lixeira, enviar para lixeira, enviar para a lixeira,
  overwrite, sobrescrever, replace, replace all, substituir, wipe, reset, redefinir, restore defaults,
  restaurar padrao, force quit, end task, finalizar tarefa, kill, quit, exit, sair, transfer, transferir, sign,
  install, instalar, allow, permitir, grant, trust, confiar`);
const DESKTOP_SKELETONS = DESKTOP_DESTRUCTIVE_TERMS.map((term) => ({ term, padded: ` ${skeleton(foldFlat(term))} ` }));
const matchesDesktopCollapsed = collapsedMatcher(DESKTOP_DESTRUCTIVE_TERMS);
const matchesDesktopSpan = spanMatcher(DESKTOP_DESTRUCTIVE_TERMS);

const matchesDesktopWords: Matcher = (text) =>
  firstFound(
    [...skeletonsForMatch(text), ...wordReadings(text).map(skeleton)],
    (reading) => DESKTOP_SKELETONS.find(({ padded }) => ` ${reading} `.includes(padded))?.term,
  );

const matchesDesktopDestructive: Matcher = (text) => {
  const ofTheWeb = matchesDestructiveLabel(text);
  if (ofTheWeb && ofTheWeb !== MIXED_SCRIPT) return ofTheWeb;
  return matchesDesktopWords(text) ?? matchesDesktopCollapsed(text) ?? matchesDesktopSpan(text) ?? ofTheWeb;
};

interface Verdict {
  offerable: boolean;
  withheld: string | null;
  term?: string;
}
const OFFERABLE: Verdict = { offerable: true, withheld: null };
const withheld = (reason: string, term?: string): Verdict => ({
  offerable: false,
  withheld: reason,
  ...(term && { term }),
});

const labelSafetyOf = (text: string): Verdict => {
  const label = text.trim();
  if (!label) return withheld('unnamed');
  const unreadable = labelRefusal(label);
  if (unreadable) return withheld(unreadable.refusal, unreadable.term);
  const term = matchesDesktopDestructive(label);
  return term ? withheld('destructive_term', term) : OFFERABLE;
};

export const elementSafetyOf = ({ enabled, credential, role, name, w, h }: DesktopElement): Verdict => {
  if (!enabled) return withheld('disabled');
  if (credential) return withheld('credential');
  if (!DESKTOP_ACTIONABLE_ROLES.includes(role)) return withheld('role');
  const verdict = labelSafetyOf(name);
  return verdict.offerable && !(w > 0 && h > 0) ? withheld('offscreen') : verdict;
};

export const windowSafetyOf = ({ title }: DesktopWindow): Verdict =>
  WINDOW_WITHHELD_TITLE.test(title) ? withheld('own_or_secret_window') : labelSafetyOf(title);

/** Nothing of our own window, of one that holds secrets, or of one that cannot be told, is clicked or sent anywhere. */
export const mayLookInto = (window: DesktopWindow | null): window is DesktopWindow =>
  window !== null && !WINDOW_WITHHELD_TITLE.test(window.title);

export type SceneSafety = ReturnType<typeof sceneSafety>;
/** The verdicts by position. */
export const sceneSafety = ({ windows, active, elements }: Scene) => ({
  windows: windows.map(windowSafetyOf),
  elements: elements.map((element) =>
    mayLookInto(active) ? elementSafetyOf(element) : withheld('own_or_secret_window'),
  ),
});

/** Why the chosen control may not be clicked after all, if so. */
export const recheckElement = (chosen: Scene, index: number, now: Pick<Scene, 'active' | 'elements'>) => {
  if (!chosen.active || chosen.active.id !== now.active?.id || chosen.active.title !== now.active.title)
    return 'window_changed';
  const [before, element] = [chosen.elements[index]!, now.elements[index]];
  if (!element) return 'gone';
  if (element.role !== before.role || element.name !== before.name) return 'changed';
  const sides = ['x', 'y', 'w', 'h'] as const;
  if (sides.some((side) => Math.abs(element[side] - before[side]) > BOUNDS_TOLERANCE)) return 'moved';
  return mayLookInto(now.active) && elementSafetyOf(element).offerable ? null : 'refused_now';
};

export const recheckWindow = (planned: DesktopWindow, windowsNow: DesktopWindow[]) => {
  const window = windowsNow.find(({ id }) => id === planned.id);
  if (!window) return 'gone';
  if (window.title !== planned.title) return 'changed';
  return windowSafetyOf(window).offerable ? null : 'refused_now';
};
