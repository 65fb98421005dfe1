import { inferColumnRole } from '@halvek/shared/domain/columnRole';
import { Squad } from '@halvek/shared/domain/squad';
import { expect, test } from 'vitest';
import { squadById } from '../../catalogue/squads.ts';
import { buildSystemPrompt } from './systemPrompt.ts';
import { everything } from './testExtras.ts';

const saas = squadById('saas-10k')!;
const full = buildSystemPrompt(saas, 'pt-BR', everything);
const plain = buildSystemPrompt(null, 'en');

const headings = (prompt: string) =>
  [...prompt.matchAll(/^[A-Z][A-Z' ,()/:"—-]{8,}[A-Z)"](?= |$)/gm)].map(([heading]) => heading);

test('sections that have nothing to say are left out', () => {
  const only = headings(full).filter((heading) => !headings(plain).includes(heading));
  expect(only.map((heading) => heading.split(' ').slice(0, 3).join(' '))).toEqual([
    'SECURITY GATE (MANDATORY',
    "THE USER'S DEFAULT",
    'FIGMA DESIGN SOURCES',
    'PROCEDURE FOR DESIGN',
    'NATIVE INTEGRATIONS (MCP)',
    'DEPLOY TARGETS',
    'CONTEXT ENGINE —',
    'MODEL POOL (ENFORCED)',
    'KEEPING YOUR TURN',
  ]);
  expect(plain).not.toMatch(/\n\n\n|undefined|null/);
  expect(full).not.toMatch(/\n\n\n|undefined|null/);
});

test.each([
  ['a role on the model of this mission', full, '- pilot (opus, effort high): Implements'],
  ['no squad', plain, 'YOUR SQUAD\n- call harness_detect to see the available agents'],
  ['Portuguese', full, 'BRAZILIAN PORTUGUESE, and everything else in English'],
  ['English', plain, 'write everything in English'],
  ['a Figma source', full, '- **figma** ("Shop", mode: token)\n  Tools available: get_figma_data'],
  ['its files', full, '  Files: https://f/1, https://f/2\n  Notes: Dark\n\n- **figma-2** ("App", mode: remote)\n'],
  ['a connection without login', full, '- **vercel** (Vercel "Web", oauth, NOT YET AUTHORIZED — tool calls will fail'],
  ['its project and team', full, '  Project: p1\n  Team: t1\n'],
  ['the pool', full, "MODEL POOL (ENFORCED)\nThis squad's model pool:\n- opus\n- sonnet\n"],
  ['routing by the engine', full, 'LEAVE BOTH adapter AND model OUT'],
  ['routing by the maestro', plain, 'choose the adapter AND the model explicitly'],
  ['briefing by the app', full, 'pass briefing\n  with the card'],
  ['briefing by the maestro', plain, 'give the executor its STARTING CONTEXT'],
  [
    'a long heading on one line',
    buildSystemPrompt(null, 'en', { agentEvolution: true }),
    '\nAGENT EVOLUTION (evolution_request_analysis / evolution_status / evolution_decide)\n',
  ],
  ['a read-only shell', full, 'Your shell is a read-only sandbox, so any write is blocked on purpose.\n'],
  [
    'tools in place of a shell',
    buildSystemPrompt(null, 'en', { backend: 'gemini' }),
    'read_file, grep_search and glob.',
  ],
  ['no write tools', plain, 'Your write tools (Write, Edit, Bash) are DISABLED on purpose.\n'],
])('the prompt tells of %s', (_, prompt, text) => {
  expect(prompt).toContain(text);
});

test('the prompt fits into one argument of a program, together with a brief', () => {
  expect(Buffer.byteLength(full)).toBeLessThan(90_000); // Linux takes 131,071 bytes
});

test('the app recognises the security columns by the titles that the prompt gives', () => {
  const titles = /exactly these titles[^:]*: ([^.]*)\./s
    .exec(full)![1]!
    .replace(/\s+/g, ' ')
    .match(/(?<=")[^",]+(?=")/g)!;
  expect(titles.filter((title) => title !== ' and ').map(inferColumnRole)).toEqual([
    'sec_wait',
    'sec_test',
    'sec_wait',
    'sec_test',
  ]);
});

test('an unknown role of a squad is skipped', () => {
  const team = Squad.parse({ ...saas, agentIds: ['scribe', 'gone', 'pilot'] });
  expect(buildSystemPrompt(team, 'en')).toMatch(/YOUR SQUAD\n- scribe .+\n- pilot .+$/);
});
