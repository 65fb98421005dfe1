import { randomUUID } from 'node:crypto';
import { appendFileSync, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { flag, type Question } from '../scenario.ts';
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

  mark: '❯',
  menu: { pointer: '❯', hint: 'Enter to confirm · Esc to cancel' },
  returnsStoppedPrompt: true,

  firstQuestions(args) {
    const projects = objectInFile<{ hasTrustDialogAccepted?: boolean }>(join(homedir(), '.claude.json'), 'projects');
    const isSetUp = objectInFile(join(homedir(), '.claude.json'), 'oauthAccount').emailAddress !== undefined;
    const asksTrust = isSetUp && !projects[process.cwd()]?.hasTrustDialogAccepted;
    const warns = args.includes('bypassPermissions') && !flag(args, '--settings')?.includes('skipDangerousMode');
    const question = (text: string, yes: string): Question => ({
      kind: 'menu',
      text,
      choices: ['No, exit', yes],
      unnumbered: true,
    });
    return [
      ...(asksTrust ? [question('Is this a project you created or one you trust?', 'Yes, I trust this folder')] : []),
      ...(warns ? [question('WARNING: Claude Code running in Bypass Permissions mode', 'Yes, I accept')] : []),
    ];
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
  const write = (line: object, file = path) => {
    const common = { sessionId, cwd: process.cwd(), timestamp: new Date().toISOString() };
    appendFileSync(file, `${JSON.stringify({ ...line, ...common })}\n`);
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
      case 'subAgent': {
        const file = join(dirname(path), sessionId, 'subagents', `agent-${randomUUID()}.jsonl`);
        mkdirSync(dirname(file), { recursive: true });
        const message = { id: `msg_${randomUUID()}`, model: modelOf(args), stop_reason: 'end_turn' };
        return write(
          { type: 'assistant', isSidechain: true, message: { ...message, usage: usageFields(told.usage) } },
          file,
        );
      }
      case 'end': // an interrupted turn has no last response
        if (told.how === 'failed' && told.message.startsWith('API Error')) {
          const message = { model: '<synthetic>', content: [{ type: 'text', text: told.message }] };
          write({ type: 'assistant', isApiErrorMessage: true, message });
        }
        if (told.how === 'done') respond([{ type: 'text', text: '' }], { stop_reason: 'end_turn' });
    }
  };
}
