import { globSync, readFileSync } from 'node:fs';
import { BoardColumnRole } from '@halvek/shared/domain/columnRole';
import { PaneStatus } from '@halvek/shared/domain/pane';
import { expect, test } from 'vitest';
import { buildToolCatalog } from './catalog.ts';
import { testState } from '../state/testing.ts';
import { buildBrief } from '../maestro/brief/brief.ts';
import { SKILL_REVIEW_BRIEF } from '../maestro/brief/skillReview.ts';
import { AGENTS } from '../catalogue/agents.ts';
import { squadById } from '../catalogue/squads.ts';
import { buildSystemPrompt } from '../maestro/prompt/systemPrompt.ts';
import { everything } from '../maestro/prompt/testExtras.ts';

test('every tool, field and refusal that a text names exists', () => {
  const ours = buildSystemPrompt(squadById('saas-10k')!, 'pt-BR', { ...everything, figma: [] }); // Figma's tools are its own
  const brief = buildBrief({ missionId: '', brief: '', maxUsd: 1, e2e: true, scheduled: true, resuming: true });
  const texts = [
    ours,
    buildSystemPrompt(null, 'en'),
    brief,
    SKILL_REVIEW_BRIEF,
    ...AGENTS.map(({ systemPrompt }) => systemPrompt),
  ].join('\n');
  const named = (words: RegExp) => new Set(texts.match(words));

  const tools = buildToolCatalog(testState().state).map(({ name }) => name);
  const known = new Set<string>([...tools, ...BoardColumnRole.options, ...PaneStatus.options]);
  expect([...named(/\b[a-z]+(?:_[a-z]+)+\b/g).difference(known)]).toEqual([]);

  const code = globSync('src/main/{mcp,state/board}/**/*.ts', { exclude: ['**/*.test.ts'] })
    .map((file) => readFileSync(file, 'utf8').replace(/description:\s*(['"`])(?:\\.|(?!\1).)*\1/gs, ''))
    .join('\n');
  const fields = named(/\b[a-z]+(?:[A-Z][a-z]*)+\b|\b[A-Z]+(?:_[A-Z]+)+\b/g);
  expect([...fields.difference(new Set(code.match(/\w+/g)))]).toEqual(['slowMo']); // an option of Playwright
});
