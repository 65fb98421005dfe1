import type { PaneDialect } from './pane.ts';

const title = (text: string) => `\x1b]0;${text}\x07`;

/** Like the real ones, wide enough to push what was shown during the turn out of sight. */
const box = (content: string) => `${'─'.repeat(210)}\n${content}\n${'─'.repeat(210)}\n`;

/** What tells the app whether each CLI works or waits, as far as its screen shows it. */
export const PANE_DIALECTS: Record<string, PaneDialect> = {
  claude: { composer: box('❯ '), busy: '✻ Thinking… (esc to interrupt)' },
  codex: {
    composer: title('codex') + box('› Ask Codex to do anything'),
    busy: `${title('⠋ codex')}Working (esc to interrupt)`,
  },
  gemini: { composer: box('> Type your message or @path/to/file'), busy: 'Thinking (esc to cancel)' },
  grok: { composer: box('What next?'), busy: 'Working (esc to interrupt)' },
  'cursor-agent': { composer: box('→ Plan, search, build anything'), busy: 'Generating (esc to cancel)' },
  'evu-agent': { composer: box('❯ '), busy: 'Thinking (esc to interrupt)' },
};
