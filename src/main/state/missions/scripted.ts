/** A mission without any agent CLI: a fixed plan, played by the clock. */
import type { Mission } from '@halvek/shared/domain/mission';
import type { Squad } from '@halvek/shared/domain/squad';
import { agentById } from '../../catalogue/agents.ts';
import { squadById } from '../../catalogue/squads.ts';
import type { AppState } from '../index.ts';

const FIRST_STEP_MS = 900;
const PROMPT_DELAY_MS = 800;

export interface ScriptedStep {
  title: string;
  agentId: string;
  durationMs: number;
  prompt: string;
}

const TITLES: Readonly<Record<string, (squad: Squad) => string>> = {
  'design-scout': () => 'Extrair o design-DNA da referência',
  pilot: (squad) => `Implementar o núcleo de ${squad.name}`,
  refactorer: () => 'Refatorar e alinhar ao contrato',
  reviewer: () => 'Gate de revisão sobre o diff',
  security: () => 'Auditar segurança do card antes do reviewer',
  scribe: () => 'Escrever manifesto e handoff',
};

export const planFor = (squad: Squad | undefined, brief: string): ScriptedStep[] => {
  if (!squad) return [{ title: 'Executar o brief', agentId: 'pilot', durationMs: 9000, prompt: brief }];
  const { agentIds } = squad;
  const first = agentIds[0] ?? 'pilot';

  const steps = agentIds.map((agentId, at): ScriptedStep => {
    const title = TITLES[agentId]?.(squad) ?? `Tarefa de ${agentId}`;
    return { title, agentId, durationMs: 7000 + at * 3500, prompt: `${title} — ${brief}` };
  });
  const audit = agentIds.indexOf('security');
  if (audit >= 0) {
    steps.splice(
      audit + 1,
      0,
      {
        title: 'Corrigir vulnerabilidade apontada pela auditoria de segurança',
        agentId: agentIds.find((id) => id !== 'security' && id !== 'reviewer') ?? first,
        durationMs: 6500,
        prompt: `Corrigir a vulnerabilidade reprovada na auditoria de segurança — ${brief}`,
      },
      {
        title: 'Reauditar segurança após a correção',
        agentId: 'security',
        durationMs: 5000,
        prompt: `Reauditar o card corrigido e aprovar o gate de segurança — ${brief}`,
      },
    );
  }
  steps.push({
    title: 'Revisar o diff e fazer merge no worktree da missão',
    agentId: agentIds.includes('reviewer') ? 'reviewer' : first,
    durationMs: 6000,
    prompt: `Revise o diff da missão e faça merge se os ${squad.gates} gates passarem.`,
  });
  return steps;
};

/** `after` runs a step later, unless the mission is stopped before. */
export const runScriptedMission = (
  state: AppState,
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
      state.tasks.updateTask(task.id, 'done', 'entregue', null);
      if (at === steps.length - 1) state.missions.finishMission(mission.id);
    });
  }
};
