import { randomUUID } from 'node:crypto';
import { appendFileSync, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { flag } from '../scenario.ts';
import type { Tell } from '../turn.ts';
import { box, type Dialect, objectInFile, serversInFile } from './dialect.ts';
import { tellStreamJson, toolUseBlock, usageFields } from './streamJson.ts';

const MODELS: Record<string, string> = {
  fable: 'claude-fable-5-2',
  opus: 'claude-opus-5-5',
  sonnet: 'claude-sonnet-5-5',
  haiku: 'claude-haiku-5-5',
};
const modelOf = (args: readonly string[]) => {
  const asked = flag(args, '--model') ?? 'sonnet';
  return MODELS[asked] ?? asked;
};

export const claude: Dialect = {
  composer: box('❯ '),
  busy: '✻ Thinking… (esc to interrupt)',

  firstQuestion() {
    const projects = objectInFile<{ hasTrustDialogAccepted?: boolean }>(join(homedir(), '.claude.json'), 'projects');
    const isSetUp = objectInFile(join(homedir(), '.claude.json'), 'oauthAccount').emailAddress !== undefined;
    if (!isSetUp || projects[process.cwd()]?.hasTrustDialogAccepted) return undefined;
    const text = 'Do you trust the files in this folder?';
    return { kind: 'menu', text, choices: ['Yes, proceed', 'No, exit'] };
  },

  command(text) {
    if (text.startsWith('/effort')) return `Set effort level to ${text.slice(8)}`;
    return text === '/login' ? 'Open the browser to sign in.' : undefined;
  },

  servers: (args) => serversInFile(flag(args, '--mcp-config')),
  files: writeTranscript,

  stream: (args) => ({
    takesMessages: flag(args, '--input-format') === 'stream-json',
    tell: tellStreamJson(args, { model: modelOf(args) }),
  }),
};

/** One response stands on several lines, which repeat its id and the usage of the whole. */
function writeTranscript(args: readonly string[]): Tell {
  const sessionId = flag(args, '--resume', '--session-id') ?? randomUUID();
  const folder = process.cwd().replace(/[^A-Za-z0-9]/g, '-');
  const path = join(homedir(), '.claude/projects', folder, `${sessionId}.jsonl`);
  const write = (line: object) => {
    const common = { sessionId, cwd: process.cwd(), timestamp: new Date().toISOString() };
    appendFileSync(path, `${JSON.stringify({ ...line, ...common })}\n`);
  };
  const respond = (content: object[], fields: object = {}) =>
    write({
      type: 'assistant',
      message: {
        id: `msg_${randomUUID()}`,
        role: 'assistant',
        model: modelOf(args),
        stop_reason: null,
        content,
        ...fields,
      },
    });

  return (told) => {
    switch (told.type) {
      case 'turn':
        mkdirSync(dirname(path), { recursive: true }); // not before the first prompt
        return write({ type: 'user', message: { role: 'user', content: told.prompt } });
      case 'think':
        return respond([{ type: 'thinking', thinking: told.text }]);
      case 'say':
        return respond([{ type: 'text', text: told.text }]);
      case 'call':
        return respond([toolUseBlock(told.call)], { stop_reason: 'tool_use' });
      case 'result': {
        const block = { type: 'tool_result', tool_use_id: told.call.id, is_error: !told.ok, content: told.text };
        return write({ type: 'user', message: { role: 'user', content: [block] } });
      }
      case 'usage': {
        const whole = { id: `msg_${randomUUID()}`, usage: usageFields(told.usage) };
        for (const type of ['thinking', 'text', 'text']) respond([{ type, [type]: '…' }], whole);
        return;
      }
      case 'end': // an interrupted or failed turn has no last response
        if (told.how === 'done') respond([{ type: 'text', text: '' }], { stop_reason: 'end_turn' });
    }
  };
}
