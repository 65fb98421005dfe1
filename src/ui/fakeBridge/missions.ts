/** The sample bridge's answers about missions and squads. A skill review plays itself, phase by phase. */
import { Mission } from '@halvek/shared/domain/mission';
import type { SkillRecommendation, SkillReview } from '@halvek/shared/domain/skillReview';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import { refuse, type Replies } from './fakeBridge.ts';

const skill = (name: string, rest: Partial<SkillRecommendation> = {}): SkillRecommendation => ({
  id: name,
  name,
  reason: 'The project has **components without tests**; this one writes them in its style.',
  origin: `https://github.com/example/skills/tree/main/${name}`,
  status: 'proposed',
  skillId: null,
  warnings: [],
  hasScripts: false,
  error: null,
  ...rest,
});
const found = [
  skill('component-tests'),
  skill('sql-migrations', { hasScripts: true, warnings: ['Runs a shell command that it downloads'] }),
  skill('release-notes', { status: 'skipped', reason: 'Already installed.' }),
  skill('accessibility', { reason: 'Checks `aria` roles and contrast on every page.' }),
];
const installed = found.map((one, index): SkillRecommendation =>
  index === 1
    ? { ...one, status: 'failed', error: 'The repository has no SKILL.md.' }
    : { ...one, status: one.status === 'skipped' ? 'skipped' : 'installed' },
);
const analysis =
  'A **React** shop with a small Node API.\n\n- Vite, Vitest\n- PostgreSQL by hand-written SQL\n- no end-to-end tests';

/** What the maestro reports, one after the other. */
const reviewSteps: Partial<SkillReview>[] = [
  { analysis },
  { recommendations: found },
  { recommendations: found.map((one, index) => (index === 0 ? { ...one, status: 'installing' } : one)) },
  { recommendations: installed },
  { summary: 'Two skills are installed. One could not be read.', status: 'done' },
];

export const missionReplies = (
  state: AppSnapshot,
  patch: (change: Partial<AppSnapshot>) => void,
  update: (mission: Mission) => void,
): Replies => {
  const created = new Map<string, Mission>(); // in the snapshot only once they are started
  const change = (missionId: string, fields: Partial<Mission>): Mission => {
    const old = state.missions.find(({ id }) => id === missionId) ?? created.get(missionId);
    const next = { ...(old ?? refuse('NOT_FOUND', 'No such mission.')), ...fields };
    const known = state.missions.some(({ id }) => id === missionId);
    state.missions = known
      ? state.missions.map((one) => (one.id === missionId ? next : one))
      : [next, ...state.missions];
    update(next);
    return next;
  };
  const create = (fields: Partial<Mission>): Mission => {
    const mission = Mission.parse({
      ...state.missions[0],
      name: fields.brief?.slice(0, 40),
      status: 'draft',
      usd: 0,
      inputTokens: 0,
      outputTokens: 0,
      missionUsage: [],
      startedAt: Date.now(),
      ...fields,
      id: `mission-${Date.now()}`,
    });
    created.set(mission.id, mission);
    return mission;
  };
  return {
    'mission:leader': { backend: 'claude-code', model: null, leftOut: null },
    'mission:create': (input) => create({ ...input, maxUsd: input.maxUsd ?? null } as Partial<Mission>),
    'mission:start': ({ missionId }) => change(missionId, { status: 'planning' }),
    'mission:archive': ({ missionId }) => change(missionId, { archived: true }),
    'mission:setBudget': ({ missionId, maxUsd }) => change(missionId, { maxUsd }),
    'mission:sendMessage': ({ missionId, text }) => {
      const { usd, maxUsd, unheard } = state.missions.find(({ id }) => id === missionId)!;
      if (maxUsd !== null && usd >= maxUsd) {
        change(missionId, { unheard: [...unheard, text] });
        return { accepted: true, blocked: 'budget' };
      }
      change(missionId, { status: 'planning', summary: null });
      return { accepted: true, reopened: true };
    },
    'mission:delete': ({ missionId }) => {
      patch({
        missions: state.missions.filter(({ id }) => id !== missionId),
        panes: state.panes.filter((pane) => pane.missionId !== missionId),
      });
      return structuredClone(state);
    },
    'mission:skillReview': ({ workspaceId }) => {
      let skillReview: SkillReview = {
        status: 'running',
        startedAt: Date.now(),
        finishedAt: null,
        analysis: null,
        summary: null,
        recommendations: [],
      };
      const { id } = create({ workspaceId, name: 'Skill review', mode: 'free', brief: 'Skill review', maxUsd: null });
      reviewSteps.forEach((step, index) => {
        setTimeout(
          () => {
            skillReview = { ...skillReview, ...step, finishedAt: step.status === 'done' ? Date.now() : null };
            change(id, { skillReview, status: step.status === 'done' ? 'done' : 'running' });
          },
          2_000 * (index + 1),
        );
      });
      return change(id, { status: 'planning', skillReview });
    },
    'workspace:skillReviewOffered': ({ workspaceId }) => {
      const workspace = state.workspaces.find(({ id }) => id === workspaceId)!;
      return Object.assign(workspace, { skillReviewOfferedAt: Date.now() });
    },

    'squad:create': (input) => {
      const squad = { ...input, id: `squad-${Date.now()}`, source: 'custom' as const };
      patch({ customSquads: [...state.customSquads, squad] });
      return squad;
    },
    'squad:update': (squad) => {
      patch({ customSquads: state.customSquads.map((old) => (old.id === squad.id ? squad : old)) });
      return squad;
    },
    'squad:delete': ({ squadId }) => {
      if (state.missions.some((mission) => mission.squadId === squadId && mission.status !== 'done')) {
        refuse('SQUAD_IN_USE', 'A mission uses this squad.');
      }
      patch({ customSquads: state.customSquads.filter(({ id }) => id !== squadId) });
      return { removed: true };
    },
    'attachment:pick': {
      files: [
        {
          path: '/tmp/sign-in-sketch.png',
          name: 'sign-in-sketch.png',
          size: 421_888,
          mime: 'image/png',
        },
      ],
    },
  };
};
