/** What the loaded snapshot says of the last run and is no longer true. */
import { isDeepStrictEqual } from 'node:util';
import { BUSY_MISSION, MISSION_ENDED } from '@halvek/shared/domain/mission';
import { isPersonsOwn, type Pane } from '@halvek/shared/domain/pane';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import { releaseCards } from '../board/release.ts';
import type { StateDomain } from '../core/domains.ts';
import { backfillVanishedMissionSpend, beginSession, keepUsage, retireSpend } from '../costs/arithmetic.ts';

/** Labels begin above it. */
const FIRST_PANE_NUMBER = 810;

interface Repaired {
  /** The number in the newest pane label. */
  lastPaneNumber: number;
  changed: Set<StateDomain>;
}

/** `resumes` tells whether a pane's program will go on with its last session. */
export const repairAfterRestart = (snapshot: AppSnapshot, resumes: (pane: Pane) => boolean, now: number): Repaired => {
  const changed = new Set<StateDomain>();
  const credited = backfillVanishedMissionSpend(snapshot.missions, snapshot.panes);
  const ended = new Set(snapshot.missions.filter(({ status }) => MISSION_ENDED.includes(status)).map(({ id }) => id));
  snapshot.panes = snapshot.panes.filter((pane) => {
    if (survivesRestart(pane, ended)) return true;
    const mission = retireSpend(snapshot.missions, pane);
    if (mission) credited.add(mission.id);
    if (keepUsage(snapshot.closedPanes, pane)) changed.add('panes').add('meta');
    return false;
  });
  if (credited.size) changed.add('panes').add('missions');

  for (const pane of snapshot.panes) {
    // The pane's program starts a new session, whose counters begin at zero.
    if ((pane.resumedUsage || !isDeepStrictEqual(pane.usageBase, pane.metrics)) && !resumes(pane)) {
      pane.metrics = { ...pane.metrics, contextTokens: 0 };
      beginSession(pane);
      changed.add('panes');
    }
    pane.status = 'starting';
  }
  // Once a mission is saved as paused, no later start repairs its tasks.
  if (normalizeAfterRestart(snapshot, now)) changed.add('tasks');
  const repaired = { lastPaneNumber: lastPaneNumber(snapshot.panes), changed };
  // What has left is a gap in the positions: a new pane would get one that is taken.
  snapshot.panes.forEach((pane, at) => (pane.index = at + 1));
  return repaired;
};

/**
 * The echoes of the maestros and of the assistant are made anew with them. The window of a web account would come back
 * empty, over the person's work: whoever needs it opens another.
 */
const survivesRestart = (pane: Pane, endedMissions: ReadonlySet<string>) =>
  pane.engine !== 'maestro' &&
  pane.engine !== 'halvek' &&
  pane.closedAt === null &&
  !pane.webAccountId &&
  !(pane.adapter === 'browser' && !isPersonsOwn(pane) && endedMissions.has(pane.missionId!));

/** Positions shrink when panes close, so the labels count too: none may be given twice. */
const lastPaneNumber = (panes: readonly Pane[]) =>
  Math.max(
    FIRST_PANE_NUMBER,
    ...panes.map(({ index }) => FIRST_PANE_NUMBER + index),
    ...panes.map(({ label }) => Number(/^pane-(\d+)$/.exec(label)?.[1] ?? 0)),
  );

/** Pauses what has lost its maestro, and takes tasks and cards from panes that are gone. True: it reset tasks. */
export const normalizeAfterRestart = (snapshot: AppSnapshot, now: number): boolean => {
  const interrupted = new Set<string>();
  for (const mission of snapshot.missions) {
    if (!BUSY_MISSION.includes(mission.status)) continue;
    mission.status = 'paused';
    interrupted.add(mission.id);
  }
  const tasks = snapshot.tasks.filter(({ missionId }) => interrupted.has(missionId));
  for (const task of tasks) {
    if (task.status === 'running' || task.status === 'blocked')
      Object.assign(task, { status: 'pending', result: null });
    task.assignedPaneId = null;
  }

  const panes = new Set(snapshot.panes.map(({ id }) => id));
  const orphans = snapshot.boardCards.filter(({ assigneePaneId: id }) => id !== null && !panes.has(id));
  releaseCards(orphans, snapshot.boardColumns, (id) => `pane ${id} no longer exists after app restart`, now);
  return tasks.length > 0;
};
