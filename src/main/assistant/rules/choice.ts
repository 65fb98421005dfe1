/** How missions of one name are told apart, and which of several is meant. */
import { ago } from '@halvek/shared/ago';
import type { MissionStatus } from '@halvek/shared/domain/mission';
import type { HalvekCommand, HalvekContext } from '@halvek/shared/ipc/halvek';
import type { Lang } from '../phrases.ts';
import { fuzzyKey, wordsOf } from './names.ts';

export type KnownMission = HalvekContext['missions'][number];

/** What the person was asked to choose for, and from which missions, in the order in which they were named. */
export interface Choice {
  type: Extract<HalvekCommand, { missionId: string }>['type'];
  missions: readonly KnownMission[];
  /** Whether that is to be done at all is not sure either. */
  isGuess: boolean;
}

export const STATUS_PT: Record<MissionStatus, string> = {
  draft: 'rascunho',
  planning: 'planejando',
  running: 'em andamento',
  paused: 'pausada',
  merging: 'integrando',
  done: 'concluída',
  aborted: 'abortada',
  failed: 'falhou',
};
const statusPt = (status: string) => STATUS_PT[status as MissionStatus] ?? status;

export const newestFirst = <T extends { startedAt?: number | undefined }>(missions: readonly T[]): T[] =>
  missions.toSorted((a, b) => (b.startedAt ?? 0) - (a.startedAt ?? 0));

/** Its name in quotation marks; where others have it too, with state and age. */
export const nameMission = (mission: KnownMission, all: readonly KnownMission[], lang: Lang): string => {
  const { id, name, status, startedAt } = mission;
  const quoted = `“${name}”`;
  if (!all.some((other) => other.id !== id && fuzzyKey(other.name) === fuzzyKey(name))) return quoted;
  const age = startedAt ? ago(startedAt, Date.now(), lang) : null;
  return `${quoted} (${[lang === 'pt' ? statusPt(status) : status, age].filter(Boolean).join(', ')})`;
};

const ORDINALS = [
  ['first', 'primeira', 'primeiro'],
  ['second', 'segunda', 'segundo'],
  ['third', 'terceira', 'terceiro'],
  ['fourth', 'quarta', 'quarto'],
];
const NEWEST = ['newer', 'newest', 'latest', 'nova', 'recente'];
const OLDEST = ['older', 'oldest', 'velha', 'antiga'];

/**
 * The only one for which every word is true: "the newer one", "the paused login page". Of the newest first. "The second" is
 * one only where they have been listed: nobody else knows our order.
 */
export const chooseMission = (
  words: string,
  missions: readonly KnownMission[],
  areListed = false,
): KnownMission | null => {
  const said = wordsOf(words.replace(/\b(?:one|mais)\b/gi, ''));
  const fitting = missions.filter(({ name, status }, at) => {
    const fits = [...wordsOf(`${name} ${status} ${statusPt(status)}`), ...((areListed && ORDINALS[at]) || [])];
    if (at === 0) fits.push(...NEWEST);
    if (at === missions.length - 1) fits.push(...OLDEST);
    return said.every((word) => fits.includes(word));
  });
  return said.length > 0 && fitting.length === 1 ? fitting[0]! : null;
};
