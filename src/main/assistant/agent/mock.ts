/** The assistant without any CLI: it can tell of the latest mission. */
import { setImmediate as tick } from 'node:timers/promises';
import type { Mission } from '@halvek/shared/domain/mission';
import type { HalvekAskInput } from '@halvek/shared/ipc/halvek';
import { cutText } from '@halvek/shared/values';
import { NEWLINE, paint } from '../../maestro/render/palette.ts';
import { proseText } from '../../maestro/render/text.ts';
import type { AppState } from '../../state/index.ts';
import { langOf } from '../phrases.ts';
import { STATUS_PT } from '../rules/choice.ts';
import type { HalvekSession } from './session.ts';

const MISSION_WORDS = /miss[ãa]o|miss[õo]es|mission/i;
const SUMMARY_CHARS = 200;
const describeMission = (mission: Mission | undefined, project: string, tasks: { status: string }[], pt: boolean) => {
  if (!mission)
    return pt ? `O projeto ${project} ainda não tem nenhuma missão.` : `Project ${project} has no missions yet.`;
  const done = tasks.filter(({ status }) => status === 'done').length;
  const sentence = pt
    ? `A última missão do projeto ${project} é "${mission.name}", status ${STATUS_PT[mission.status]}, com ${done} de ${tasks.length} tarefas concluídas.`
    : `The latest mission of project ${project} is "${mission.name}", status ${mission.status}, with ${done} of ${tasks.length} tasks done.`;
  const summary = mission.summary?.trim();
  if (!summary) return sentence;
  const short = summary.length > SUMMARY_CHARS ? `${cutText(summary, SUMMARY_CHARS - 1)}…` : summary;
  return `${sentence} ${pt ? 'Resumo' : 'Summary'}: ${short}`;
};

export const mockSession = (
  state: Pick<AppState, 'get'>,
  { id, name }: { id: string; name: string },
  write: (text: string) => void,
): HalvekSession => {
  const note = (text: string) => write(paint('dim', `Halvek (mock): ${text}`) + NEWLINE);
  const answer = (transcript: string, pt: boolean) => {
    if (!MISSION_WORDS.test(transcript)) {
      note(pt ? 'sem comando reconhecido, respondendo em modo mock.' : 'no command recognised, replying in mock mode.');
      return pt
        ? `Modo mock: você disse "${transcript}". Posso falar sobre as missões do projeto ${name}.`
        : `Mock mode: you said "${transcript}". I can tell you about the missions of project ${name}.`;
    }
    const { missions, tasks } = state.get();
    const [latest] = missions
      .filter(({ workspaceId }) => workspaceId === id)
      .toSorted((a, b) => b.startedAt - a.startedAt);
    if (latest) note(`${pt ? 'última missão' : 'latest mission'}: ${latest.name}`);
    else note(pt ? 'nenhuma missão encontrada' : 'no mission found');
    return describeMission(
      latest,
      name,
      tasks.filter(({ missionId }) => missionId === latest?.id),
      pt,
    );
  };
  return {
    kind: 'mock',
    async ask({ transcript, context }: HalvekAskInput) {
      const pt = langOf(context.locale) === 'pt';
      note(pt ? `lendo as missões de ${name}…` : `reading missions of ${name}…`);
      await tick();
      const reply = answer(transcript.trim(), pt);
      write(proseText(reply));
      return reply;
    },
    stop: async () => {},
  };
};
