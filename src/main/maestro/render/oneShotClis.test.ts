import { expect, test } from 'vitest';
import { createCursorRenderer } from './cursor.ts';
import { createGeminiRenderer } from './gemini.ts';
import { createGrokRenderer } from './grok.ts';
import { plain } from './plain.ts';
import { followLanguage } from '../../common/sentences.ts';

followLanguage(() => 'pt-BR');

const RENDERERS = { cursor: createCursorRenderer, gemini: createGeminiRenderer, grok: createGrokRenderer };

/** An event, the text that it shows, and what also goes to the chat. */
type Step = [event: object, text: string, say?: string];

const piece = (text: string, fields: object = { timestamp_ms: 1 }) => ({
  type: 'assistant',
  message: { content: [{ type: 'text', text }] },
  ...fields,
});
const cursorCall = (subtype: string, id: string, tool: object) => ({
  type: 'tool_call',
  subtype,
  call_id: id,
  tool_call: tool,
});
const paneList = { args: { providerIdentifier: 'evu', toolName: 'pane_list', args: { title: 'x' } } };

/** A message comes in pieces, and again as a whole. */
const cursorSteps: Step[] = [
  [{ type: 'system', subtype: 'init', session_id: 's' }, '▸ maestro iniciado (cursor) · ? · session s\r\n\r\n'],
  [piece('Hel'), ''],
  [piece('lo'), ''],
  [piece('Hello', { timestamp_ms: 2, model_call_id: 'm' }), 'Hello\r\n\r\n', 'Hello'],
  [cursorCall('started', 'a', { mcpToolCall: paneList }), '→ ver os painéis · x'],
  [cursorCall('completed', 'a', { mcpToolCall: { ...paneList, result: { success: { content: [] } } } }), ' ✓\r\n'],
  [cursorCall('completed', 'b', { readToolCall: { result: { rejected: '' } } }), '  ✗ erro\r\n'],
  [cursorCall('started', 'c', { function: { name: 'read', arguments: '{"key":"k"}' } }), '→ read(k)'],
  [piece('At once', {}), '\r\nAt once\r\n\r\n', 'At once'],
  [{ type: 'result', subtype: 'error', duration_ms: 1500, result: 'No' }, '\r\n✗ turno falhou · 1.5s · No\r\n'],
];

const geminiSteps: Step[] = [
  [{ type: 'init', model: 'pro', session_id: 's' }, '▸ maestro iniciado (gemini) · pro · session s\r\n\r\n'],
  [{ type: 'message', role: 'user', content: 'brief' }, ''],
  [{ type: 'message', role: 'assistant', content: 'Let me ', delta: true }, ''],
  [{ type: 'message', role: 'assistant', content: 'see', delta: true }, ''],
  [
    { type: 'tool_use', tool_name: 'mcp_evu_pane_list', parameters: {} },
    'Let me see\r\n\r\n→ ver os painéis',
    'Let me see',
  ],
  [{ type: 'tool_result', status: 'success', output: '{"ok":false,"message":"Não"}' }, ' ✗ Não\r\n'],
  [{ type: 'error', severity: 'warning', message: 'Slow' }, '✗ Slow\r\n'],
  [{ type: 'result', status: 'error', error: { message: 'Quota' } }, '\r\n✗ turno falhou · Quota\r\n'],
];

test('what Gemini CLI prints at each start is left out, but no trouble of its own', () => {
  const { text } = createGeminiRenderer().render('YOLO mode is enabled. All is approved.\nNo network\n');
  expect(plain(text)).toBe('No network\r\n');
});

const grokCall = (input: object) => ({ type: 'tool_call', toolCallId: 'a', toolName: 'use_tool', rawInput: input });
const known = { tool_name: 'evu__pane_create', tool_input: '{"title":"P"}' };
/** A call is announced when its tool is known. */
const grokSteps: Step[] = [
  [{ type: 'text', data: 'Opening' }, ''],
  [grokCall({}), ''],
  [grokCall(known), 'Opening\r\n\r\n→ abrir painel · P', 'Opening'],
  [grokCall(known), ''],
  [{ type: 'tool_call_update', toolCallId: 'a', status: 'in_progress' }, ''],
  [{ type: 'tool_call_update', toolCallId: 'a', status: 'completed' }, ' ✓\r\n'],
  [{ type: 'end', stopReason: 'refusal', num_turns: 2 }, '\r\n✗ turno falhou · 2 turnos · refusal\r\n'],
];

test.each<[keyof typeof RENDERERS, Step[]]>([
  ['cursor', cursorSteps],
  ['gemini', geminiSteps],
  ['grok', grokSteps],
])('%s shows its calls, and its prose once', (cli, steps) => {
  const renderer = RENDERERS[cli]();
  const shown = steps.map(([event]) => {
    const { text, say } = renderer.render(`${JSON.stringify(event)}\n`);
    return [plain(text), say?.[0]];
  });
  expect(shown).toEqual(steps.map(([, text, say]) => [text, say]));
});

test.each<[keyof typeof RENDERERS, object[], ([input: number, cacheRead: number] | null)[]]>([
  ['cursor', [{ type: 'result', usage: { inputTokens: 5, cacheReadTokens: 2 } }], [[5, 2]]],
  ['cursor', [{ type: 'result', usage: { inputTokens: 0, outputTokens: 0 } }], [null]],
  ['gemini', [{ type: 'result', stats: { input_tokens: 1000, cached: 400 } }], [[600, 400]]],
  [
    'grok', // each request, then what the total holds beyond them; the next turn starts anew
    [
      { type: 'usage', usage: { input_tokens: 100 } },
      { type: 'usage', usage: { input_tokens: 50 } },
      { type: 'end', usage: { input_tokens: 200 } },
      { type: 'end', usage: { input_tokens: 30 } },
    ],
    [
      [100, 0],
      [50, 0],
      [50, 0],
      [30, 0],
    ],
  ],
  [
    'grok',
    [
      { type: 'usage', usage: { input_tokens: 100 } },
      { type: 'end', usage: { input_tokens: 90 } },
    ],
    [[100, 0], null],
  ],
])('%s books every token once: %j', (cli, events, expected) => {
  const renderer = RENDERERS[cli]();
  const booked = events.map((event) => renderer.render(`${JSON.stringify(event)}\n`).usage);
  expect(booked.map((usage) => usage && [usage.input, usage.cacheRead])).toEqual(expected);
});
