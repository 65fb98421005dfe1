/** Scripts that look like each CLI at work, for showing the cockpit without any of them. */
import type { AdapterId } from '@halvek/shared/domain/adapter';
import type { MockTranscript, TranscriptStep } from '@halvek/shared/domain/mockTranscript';

const colour = (code: number) => `\x1b[38;5;${code}m`;
const BOLD = '\x1b[1m';
const RESET = '\x1b[0m';
const GREY = colour(245);
const WHITE = colour(255);
const GREEN = colour(41);
const AMBER = colour(214);
const CYAN = colour(44);
const CORAL = colour(209);

const step = (
  delayMs: number,
  data?: string,
  fields: Omit<TranscriptStep, 'delayMs' | 'data'> = {},
): TranscriptStep => ({
  delayMs,
  ...(data !== undefined && { data }),
  ...fields,
});
const line = (text: string) => `${text}\r\n`;

const tokens = (input: number, output: number, cacheRead = 0, cacheWrite = 0) => ({
  addTokens: { input, output, cacheRead, cacheWrite },
});

const thinking = step(200, undefined, { status: 'thinking' });
const says = (text: string, input: number, cacheRead = 0) =>
  step(500, line(`${WHITE}● ${text}${RESET}`), tokens(input, 0, cacheRead));
const uses = (name: string, detail: string, delayMs = 400) =>
  step(delayMs, line(`${CYAN}● ${name}${RESET}(${detail})`), { status: 'tool_use', tool: { name, detail } });
const result = (text: string, delayMs = 300) => step(delayMs, line(`  ${GREY}⎿ ${text}${RESET}`));
const closes = (text: string, output: number, status: 'idle' | 'waiting_for_input' = 'idle') =>
  step(600, line(`${WHITE}● ${text}${RESET}`), { ...tokens(0, output), status, endTurn: true });

const claudeIntro = (recipe: string): TranscriptStep[] => [
  step(120, line(`${CORAL}✻${RESET} ${BOLD}Claude Code${RESET} ${GREY}v2.4.0${RESET}`), { status: 'starting' }),
  step(90, line(`  ${GREY}{{model}} · effort {{effort}}${RESET}`)),
  step(80, line(`  ${GREY}{{cwd}}${RESET}`)),
  step(140, line(`  ${AMBER}recipe: ${recipe}${RESET}`), { status: 'idle' }),
  step(60, line('')),
];

const intro = (banner: string, details = '{{model}}'): TranscriptStep[] => [
  step(120, line(`${BOLD}${banner}${RESET}`), { status: 'starting' }),
  step(100, line(`${GREY}${details}${RESET}`)),
  step(90, line(`${GREY}{{cwd}}${RESET}`), { status: 'idle' }),
  step(60, line('')),
];

const claudeFeature: MockTranscript = {
  id: 'claude-feature',
  adapter: 'claude',
  intro: claudeIntro('feature'),
  replies: [
    [
      thinking,
      says('I will look at how the page is built first.', 2400, 9000),
      uses('Read', 'src/pages/home.tsx'),
      result('84 lines'),
      uses('Edit', 'src/pages/home.tsx', 700),
      result(`${GREEN}+ 12${GREY}  ${CORAL}- 3`),
      uses('Write', 'src/pages/home.test.tsx', 600),
      result(`${GREEN}+ 28`),
      uses('Bash', 'npm test -- home', 500),
      result('4 tests passed', 700),
      closes('The greeting is on the page, and a test covers it.', 620),
    ],
    [
      thinking,
      says('That is a small change in the same file.', 900, 12_000),
      uses('Edit', 'src/pages/home.tsx'),
      result(`${GREEN}+ 2${GREY}  ${CORAL}- 2`),
      closes('Done.', 140),
    ],
  ],
};

const claudeReview: MockTranscript = {
  id: 'claude-review',
  adapter: 'claude',
  intro: claudeIntro('review'),
  replies: [
    [
      thinking,
      says('I will read the change and run its tests.', 3100, 8000),
      uses('Bash', 'git diff main --stat'),
      result('3 files changed'),
      uses('Read', 'src/api/session.ts'),
      result('131 lines'),
      uses('Bash', 'npm test', 600),
      result('58 tests passed', 700),
      closes('One finding: the session is not closed after an error. Shall I mend it?', 480, 'waiting_for_input'),
    ],
  ],
};

const codex: MockTranscript = {
  id: 'codex-refactor',
  adapter: 'codex',
  intro: intro('>_ Codex (v0.98.0)', '{{model}} · effort {{effort}}'),
  replies: [
    [
      thinking,
      says('The three parsers share their first half.', 2800),
      uses('apply_patch', 'src/parse.ts'),
      result(`${GREEN}+ 31${GREY}  ${CORAL}- 74`),
      closes('They now use one function.', 350),
    ],
  ],
};

const short = (id: string, adapter: AdapterId, banner: string, tool: string, detail: string, end: string) => ({
  id,
  adapter,
  intro: intro(banner),
  replies: [[thinking, says('Let me see.', 1800), uses(tool, detail), closes(end, 260)]],
});

const prompt = `${GREEN}❯${RESET} `;
const shell: MockTranscript = {
  id: 'shell',
  adapter: 'shell',
  intro: [step(80, line(`${GREY}bash · {{cwd}}${RESET}`), { status: 'idle' }), step(40, prompt)],
  replies: [
    [
      step(60, line('')),
      step(120, line(`${CYAN}src${RESET}  ${CYAN}test${RESET}  package.json  README.md`)),
      step(40, prompt, { status: 'idle', endTurn: true }),
    ],
  ],
};

const BY_ADAPTER: Readonly<Record<AdapterId, readonly [MockTranscript, ...MockTranscript[]]>> = {
  claude: [claudeFeature, claudeReview],
  codex: [codex],
  gemini: [short('gemini-docs', 'gemini', 'Gemini CLI v0.31.0', 'WriteFile', 'docs/setup.md', 'The guide is written.')],
  grok: [short('grok-build', 'grok', 'Grok CLI', 'run_command', 'npm run build', 'The build passes.')],
  cursor: [short('cursor-agent', 'cursor', 'Cursor Agent', 'edit', 'src/theme.css', 'The colours match now.')],
  evu: [short('evu-agent-addon', 'evu', 'Evu Agent v0.1.0', 'edit', 'src/addon.ts', 'The add-on is ready.')],
  shell: [shell],
  browser: [shell],
};

/** Panes of one adapter take turns through its scripts, by the number of mock panes created before them. */
export const pickTranscript = (adapter: AdapterId, counter: number): MockTranscript => {
  const scripts = BY_ADAPTER[adapter];
  return scripts[counter % scripts.length]!;
};
