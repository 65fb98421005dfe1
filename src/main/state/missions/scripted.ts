/** A mission without any agent CLI: a fixed plan, played by the clock. */
import type { Mission } from '@halvek/shared/domain/mission';
import type { Squad } from '@halvek/shared/domain/squad';
import { agentById } from '../../catalogue/agents.ts';
import { squadById } from '../../catalogue/squads.ts';
import type { AppState } from '../index.ts';
import { say } from '../texts.ts';

const FIRST_STEP_MS = 900;
const PROMPT_DELAY_MS = 800;

interface ScriptedStep {
  title: string;
  agentId: string;
  durationMs: number;
  prompt: string;
}

const TITLES: Readonly<Record<string, (squad: Squad) => string>> = {
  'design-scout': () => say('mock.design'),
  pilot: (squad) => say('mock.implement', { squad: squad.name }),
  refactorer: () => say('mock.refactor'),
  reviewer: () => say('mock.review'),
  security: () => say('mock.audit'),
  scribe: () => say('mock.manifest'),
};

export const planFor = (squad: Squad | undefined, brief: string): ScriptedStep[] => {
  if (!squad) return [{ title: say('mock.brief'), agentId: 'pilot', durationMs: 9000, prompt: brief }];
  const { agentIds } = squad;
  const first = agentIds[0] ?? 'pilot';

  const steps = agentIds.map((agentId, at): ScriptedStep => {
    const title = TITLES[agentId]?.(squad) ?? say('mock.other', { agentId });
    return { title, agentId, durationMs: 7000 + at * 3500, prompt: `${title} — ${brief}` };
  });
  const audit = agentIds.indexOf('security');
  if (audit >= 0) {
    steps.splice(
      audit + 1,
      0,
      {
        title: say('mock.fix'),
        agentId: agentIds.find((id) => id !== 'security' && id !== 'reviewer') ?? first,
        durationMs: 6500,
        prompt: say('mock.fixPrompt', { brief }),
      },
      {
        title: say('mock.reaudit'),
        agentId: 'security',
        durationMs: 5000,
        prompt: say('mock.reauditPrompt', { brief }),
      },
    );
  }
  steps.push({
    title: say('mock.merge'),
    agentId: agentIds.includes('reviewer') ? 'reviewer' : first,
    durationMs: 6000,
    prompt: say('mock.mergePrompt', { gates: squad.gates }),
  });
  return steps;
};

/** `after` runs a step later, unless the mission is stopped before. */
export const runScriptedMission = (
  state: Pick<AppState, 'missions' | 'panes' | 'tasks'>,
  mission: Mission,
  after: (delayMs: number, step: () => void) => void,
): void => {
  const isRunning = () => mission.status === 'running';
  mission.status = 'planning';
  mission.worktree = `mission/${mission.name.toLowerCase().replace(/[^a-z0-9]+/g, '-')}`;
  state.missions.missionChanged(mission);

  const steps = planFor(squadById(mission.squadId ?? ''), mission.brief);
  const tasks = state.tasks.setMissionPlan(
    mission.id,
    steps.map(({ title }) => title),
  );

  const begin = async ({ agentId, prompt }: ScriptedStep, taskId: string) => {
    const pane = await state.panes.createPane({
      workspaceId: mission.workspaceId,
      adapter: agentById(agentId)?.adapter ?? 'claude',
      engine: 'mock',
      agentId,
      missionId: mission.id,
    });
    if (!isRunning()) return;
    state.tasks.updateTask(taskId, 'running', null, pane.id);
    after(PROMPT_DELAY_MS, () => void state.panes.sendToPane(pane.id, prompt));
  };

  let startsAt = FIRST_STEP_MS;
  for (const [at, step] of steps.entries()) {
    const task = tasks?.[at];
    if (!task) break;
    after(startsAt, () => {
      if (!isRunning()) return;
      begin(step, task.id).catch((error) => console.error(`[missions] scripted step "${step.title}":`, error));
    });
    startsAt += step.durationMs;
    after(startsAt, () => {
      if (!isRunning()) return;
      state.tasks.updateTask(task.id, 'done', say('mock.delivered'), null);
      if (at === steps.length - 1) state.missions.finishMission(mission.id);
    });
  }
};
