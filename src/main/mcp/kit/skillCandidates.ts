import { CATALOG } from '../../catalogue/catalogue.ts';
import type { AppState } from '../../state/index.ts';
import type { ToolServices } from './services.ts';

/** A skill that the app knows of, installed or not. */
interface SkillCandidate {
  skillId: string | null;
  name: string;
  description: string;
  origin: string | null;
  source: string;
  installed: boolean;
  hasScripts: boolean;
  warnings: string[];
}

const linkOf = (origin: string | null): string | undefined =>
  origin === null || origin === 'builtin' || origin === 'upload' ? undefined : origin.toLowerCase();

/** The installed skills, then what skill reviews recommended, then the names of the catalogue; each once. */
export const knownSkillCandidates = async (
  state: Pick<AppState, 'get'>,
  { skills }: ToolServices,
): Promise<SkillCandidate[]> => {
  const known: SkillCandidate[] = [];
  const taken = new Set<string>();
  const add = (candidate: SkillCandidate) => {
    known.push(candidate);
    if (candidate.skillId !== null) taken.add(`id ${candidate.skillId}`);
    const link = linkOf(candidate.origin);
    if (link !== undefined) taken.add(`link ${link}`);
  };

  for (const skill of (await skills?.list()) ?? []) {
    const { id: skillId, name, description, origin, source, hasScripts, warnings } = skill;
    add({ skillId, name, description, origin, source, installed: true, hasScripts, warnings });
  }
  for (const item of state.get().missions.flatMap((mission) => mission.skillReview?.recommendations ?? [])) {
    const { skillId, name, reason: description, origin, status, hasScripts, warnings } = item;
    if (taken.has(`id ${skillId}`) || taken.has(`link ${linkOf(origin)}`)) continue;
    const installed = status === 'installed';
    add({ skillId, name, description, origin, source: 'skill-review', installed, hasScripts, warnings });
  }
  for (const { id: skillId, name, description, source } of CATALOG.skills) {
    if (taken.has(`id ${skillId}`)) continue;
    const unknown = { origin: null, installed: false, hasScripts: false, warnings: [] };
    add({ skillId, name, description, source: `catalog:${source}`, ...unknown });
  }
  return known;
};

/** How well a candidate fits terms in lower case: a hit in its name counts more than one in its description. */
export const scoreCandidate = (candidate: SkillCandidate, terms: readonly string[]): number => {
  const name = `${candidate.name} ${candidate.skillId ?? ''}`.toLowerCase();
  const body = `${candidate.description} ${candidate.origin ?? ''}`.toLowerCase();
  return terms.reduce((score, term) => score + (name.includes(term) ? 3 : body.includes(term) ? 1 : 0), 0);
};
