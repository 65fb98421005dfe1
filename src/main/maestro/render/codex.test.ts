import { expect, test } from 'vitest';
import { usageLine } from './notice.ts';
import { createCodexRenderer } from './codex.ts';
import { plain } from './plain.ts';

const line = (event: object) => `${JSON.stringify(event)}\n`;
const item = (phase: 'started' | 'completed', fields: object) => line({ type: `item.${phase}`, item: fields });
const thread = line({ type: 'thread.started', thread_id: 't1' });
const turnEnd = line({
  type: 'turn.completed',
  usage: { input_tokens: 100, cached_input_tokens: 40, output_tokens: 7 },
});

test('each call is announced once, in every process, and its result follows', () => {
  const renderer = createCodexRenderer();
  const call = { id: 'item_0', type: 'mcp_tool_call', server: 'evu', tool: 'pane_list', arguments: { title: 'x' } };
  const show = (text: string) => plain(renderer.render(text).text);
  expect(show(`Reading prompt from stdin...\n${thread}`)).toMatch(/^▸ maestro started/);
  expect(show(item('started', call))).toBe('→ look at the panes · x');
  const answer = (body: object) => ({ result: { content: [{ type: 'text', text: JSON.stringify(body) }] } });
  expect(show(item('completed', { ...call, ...answer({ ok: false, message: 'No' }) }))).toBe(' ✗ No\r\n');
  const others = [1, 2].map((id) => ({ ...call, id }));
  expect(show(others.map((other) => item('started', other)).join(''))).toBe(
    '→ look at the panes · x\r\n→ look at the panes · x',
  );
  expect(show(item('completed', { ...others[0], ...answer({ ok: true, panes: [] }) }))).toBe('');
  expect(show(item('completed', { ...others[1], ...answer({ ok: true }) }))).toBe(' ✓\r\n');
  show(thread); // numbers its items from 0 again
  const command = { id: 'item_0', type: 'command_execution', command: 'ls', exit_code: 0, aggregated_output: '\na\nb' };
  expect(show(item('completed', command))).toBe('→ $ ls ✓ exit 0 · a\r\n');
});

test.each<[object, string, string[]?]>([
  [{ type: 'agent_message', text: ' Done ' }, ' Done \r\n\r\n', ['Done']],
  [{ type: 'reasoning', text: 'Hm' }, 'Hm\r\n\r\n'],
  [{ type: 'file_change', changes: [{ path: 'a' }, { kind: 'add', path: 'b' }] }, '→ file_change edit a, add b\r\n'],
  [{ type: 'todo_list', items: [{ text: 'a', completed: true }, { text: 'b' }] }, '  ☑ a\r\n  ☐ b\r\n'],
  [{ type: 'error', message: 'No' }, '✗ No\r\n'],
  [{ type: 'agent_message' }, ''],
  [{ type: 'unheard_of' }, ''],
])('%o', (fields, text, say) => {
  const output = createCodexRenderer().render(item('completed', { id: 'item_1', ...fields }));
  expect(plain(output.text)).toBe(text);
  expect(output.say).toEqual(say);
});

test('a turn is booked once: by its requests, or by its totals when they come first', () => {
  const request = { input: 9, output: 1, cacheRead: 0, cacheWrite: 0 };
  const inputs = (...chunks: string[]) => {
    const renderer = createCodexRenderer();
    return chunks.map((chunk) => renderer.render(chunk).usage?.input ?? 0);
  };
  const live = [usageLine(null), usageLine(request)];
  expect(inputs(thread, ...live, turnEnd, usageLine(request))).toEqual([0, 0, 9, 0, 9]);
  expect(inputs(thread, turnEnd, ...live, thread, ...live)).toEqual([0, 60, 0, 0, 0, 0, 9]);
});
