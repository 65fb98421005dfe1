/** Two taught skills, and a recording that goes through its states, with a step for every hint. */
import type { BotEvent } from '@halvek/shared/domain/bot/event';
import { TeachRecording } from '@halvek/shared/domain/teach/recording';
import { BOT_TEACH_MAX_STEPS, type TaughtSkill, TeachSkillDraft } from '@halvek/shared/domain/teach/skill';
import type { Replies } from './fakeBridge.ts';

const SITE = 'https://forum.example';
const box = (name: string, more = {}) => ({ role: 'textbox', name, ...more });

const sampleDraft = TeachSkillDraft.parse({
  name: 'Answer a thread',
  description: 'Finds a thread by its title and posts an answer.',
  whenToUse: 'When asked to reply on the forum.',
  compiledBy: 'template',
  params: [{ name: 'title', description: 'The title of the thread' }],
  steps: [
    { kind: 'navigate', url: `${SITE}/threads` },
    { kind: 'type', target: box('Password', { credential: true }), value: { kind: 'redacted' } },
    { kind: 'type', target: box('Search'), value: { kind: 'param', param: 'title' } },
    { kind: 'press', key: 'Enter', sends: false },
    { kind: 'scroll', deltaY: 300 },
    { kind: 'select', target: { role: 'select', name: 'Board' } },
    { kind: 'click', target: { role: 'button', name: 'Confirm' }, destructive: 'confirm' },
    { kind: 'click', target: { role: 'link', name: '<b>Share</b>' }, navigates: true, offSite: true },
  ].map((step, index) => ({ ...step, id: `s${index + 1}`, at: 0, instruction: `Do step ${index + 1}` })),
});

/** As long as a recording can get. */
const longDraft: TeachSkillDraft = {
  ...sampleDraft,
  steps: Array.from({ length: BOT_TEACH_MAX_STEPS }, (_, n) => ({
    ...sampleDraft.steps[n % sampleDraft.steps.length]!,
    id: `s${n + 1}`,
  })),
};

const aSkill = (name: string, botIds: string[]): TaughtSkill => ({
  ...sampleDraft,
  id: name,
  name,
  accountId: 'forum',
  site: SITE,
  stepCount: sampleDraft.steps.length,
  presses: '',
  recordedAt: Date.now(),
  updatedAt: Date.now(),
  botIds,
  taughtAs: 'Answer a thread on the forum',
  markdown: `# ${name}\n\n1. Open the threads.`,
});

/** A task that is described as "fail" fails, and one as "long" has all the steps that fit. */
export const teachReplies = (push: (event: BotEvent) => void): Replies => {
  let skills = [aSkill('Weekly digest', ['atlas', 'iris']), aSkill('Close old threads', [])];
  let recording: TeachRecording | null = null;
  const draftOf = ({ description }: Pick<TeachRecording, 'description'>) =>
    description === 'long' ? longDraft : sampleDraft;
  const store = (skill: TaughtSkill) => {
    skills = [...skills.filter(({ id }) => id !== skill.id), skill];
    return skill;
  };
  const find = (skillId: string) => skills.find(({ id }) => id === skillId)!;
  const forget = () => ((recording = null), { canceled: true, discarded: true });
  return {
    'bots:teachRecording': () => recording,
    'bots:teachStart': (input) => {
      const begun = { id: 'r', site: SITE, startUrl: SITE, status: 'recording', startedAt: Date.now() };
      return (recording = TeachRecording.parse({ ...begun, ...input, steps: draftOf(input).steps }));
    },
    'bots:teachStop': () => {
      const stopped: TeachRecording = { ...recording!, status: 'compiling' };
      setTimeout(() => {
        recording = {
          ...stopped,
          status: stopped.description === 'fail' ? 'failed' : 'ready',
          draft: draftOf(stopped),
        };
        push({ type: 'teach.updated', recordingId: 'r', status: recording.status, stepCount: stopped.steps.length });
      }, 300);
      return (recording = stopped);
    },
    'bots:teachCancel': forget,
    'bots:teachDiscard': forget,
    'bots:teachSave': ({ draft, botIds = [] }) => (forget(), store(aSkill(draft.name ?? sampleDraft.name, botIds))),
    'bots:taughtSkills': () => skills,
    'bots:taughtSkill': ({ skillId }) => find(skillId),
    'bots:taughtSkillUpdate': ({ skillId, patch }) => store({ ...find(skillId), name: patch.name ?? skillId }),
    'bots:taughtSkillSetBots': ({ skillId, botIds }) => store({ ...find(skillId), botIds }),
    'bots:taughtSkillDelete': ({ skillId }) => {
      skills = skills.filter(({ id }) => id !== skillId);
      return { deleted: true };
    },
  };
};
