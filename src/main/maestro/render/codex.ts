/** The events of `codex exec --json`. */
import { codexUsage } from '../../cli/headless/codex.ts';
import type { MaestroRenderer, RenderedOutput } from '../contract.ts';
import {
  countOf,
  isObject,
  type JsonObject,
  listOf,
  numberOf,
  objectOf,
  shownOf,
  textOf,
} from '../../common/jsonFields.ts';
import { say } from '../texts.ts';
import { createLineRenderer, EMPTY, showing } from './lineRenderer.ts';
import { USAGE } from './notice.ts';
import { NEWLINE, paint } from './palette.ts';
import { UsageSource } from './usageSource.ts';
import { callLine, firstLine, linesOf, mcpResultText, proseText, resultLine, resultText, saysNotOk } from './text.ts';

const line = (text: string) => `${text}${NEWLINE}`;

/** Printed at the start of the CLI. */
const STARTUP_NOISE = /^Reading \w+ from stdin/;

export const createCodexRenderer = (): MaestroRenderer => {
  const announced = new Set<unknown>();
  const usageSource = new UsageSource();

  const renderTurnEnd = (event: JsonObject): RenderedOutput => {
    const usage = objectOf(event['usage']);
    const input = countOf(usage['input_tokens']);
    const output = countOf(usage['output_tokens']);
    const details = paint('dim', `· ${input} in · ${output} out`);
    const text = `${NEWLINE}${line(`${paint('amber', say('turnDone'))} ${details}`)}`;
    return { text, usage: usageSource.turnTotal(codexUsage(usage)) };
  };

  return createLineRenderer((event) => {
    const type = shownOf(event['type'], '');
    if (type.startsWith('item.') && isObject(event['item'])) {
      const { item } = event;
      const isFirst = !announced.has(item['id']);
      if (item['id']) announced.add(item['id']);
      return renderItem(item, isFirst, type === 'item.completed');
    }
    switch (type) {
      case USAGE:
        return { text: '', usage: usageSource.request(event) };
      case 'thread.started': {
        usageSource.processStarted();
        announced.clear(); // each process numbers its items anew
        const thread = paint('dim', `· thread ${shownOf(event['thread_id'])}`);
        return showing(`${paint('amber', say('started', { cli: 'codex' }))} ${thread}${NEWLINE}${NEWLINE}`);
      }
      case 'turn.completed':
        return renderTurnEnd(event);
      case 'turn.failed': {
        const message = shownOf(objectOf(event['error'])['message'], say('unknownError'));
        return showing(`${NEWLINE}${line(paint('red', `${say('turnFailed')}: ${message}`))}`);
      }
      case 'error':
        return showing(line(paint('red', `✗ ${shownOf(event['message'], 'error')}`)));
      default:
        return EMPTY;
    }
  }, STARTUP_NOISE);
};

/** A call is shown at its first event, its result and everything else when the item is complete. */
const renderItem = (item: JsonObject, isFirst: boolean, isCompleted: boolean): RenderedOutput => {
  const failed = ['failed', 'declined', 'error'].includes(shownOf(item['status']));
  const text = textOf(item['text'])?.trim() ? textOf(item['text'])! : '';
  const callThenResult = (call: string, result: () => string) =>
    showing(`${isFirst ? call : ''}${isCompleted ? result() : ''}`);

  switch (item['type']) {
    case 'mcp_tool_call':
      return callThenResult(
        callLine(shownOf(item['tool'], 'tool'), item['arguments'], item['server'] === 'evu'),
        () => {
          const body = mcpResultText(item['result'] ?? item['error']);
          const isRefused = failed || Boolean(item['error']) || saysNotOk(body);
          return resultLine(isRefused, resultText(isRefused, body));
        },
      );
    case 'command_execution':
      return callThenResult(line(paint('dim', `→ $ ${firstLine(shownOf(item['command'], ''))}`)), () => {
        const exitCode = numberOf(item['exit_code']);
        const hasFailed = failed || Boolean(exitCode);
        const output = resultText(hasFailed, shownOf(item['aggregated_output'], ''));
        return resultLine(hasFailed, `exit ${exitCode ?? '?'}${output && ` · ${output}`}`);
      });
    case 'error':
      return showing(line(paint('red', `✗ ${shownOf(item['message'], 'error')}`)));
  }
  if (!isCompleted) return EMPTY;
  switch (item['type']) {
    case 'agent_message':
      return text ? { ...showing(proseText(text)), say: [text.trim()] } : EMPTY;
    case 'reasoning':
      return text ? showing(`${paint('dim', linesOf(text))}${NEWLINE}${NEWLINE}`) : EMPTY;
    case 'file_change': {
      const changes = listOf(item['changes']).map(({ kind, path }) => `${shownOf(kind, 'edit')} ${shownOf(path, '')}`);
      return showing(line(`${paint('red', '→ file_change')} ${paint('dim', changes.join(', '))}`));
    }
    case 'web_search':
      return showing(line(paint('white', `→ web_search(${shownOf(item['query'], '')})`)));
    case 'todo_list': {
      const items = listOf(item['items']).map(
        (todo) => `  ${todo['completed'] ? '☑' : '☐'} ${shownOf(todo['text'], '')}`,
      );
      return items.length > 0 ? showing(line(paint('dim', items.join(NEWLINE)))) : EMPTY;
    }
    default:
      return EMPTY;
  }
};
