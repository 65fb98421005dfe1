import { expect, test } from 'vitest';
import { RunOutput } from '../../cli/runOutput.ts';
import { createClaudeRenderer } from './claude.ts';
import { plain } from './plain.ts';
import { followLanguage } from '../../common/sentences.ts';

followLanguage(() => 'pt-BR');

const line = (event: unknown) => `${JSON.stringify(event)}\n`;
const assistant = (id: string | undefined, ...content: object[]) =>
  line({ type: 'assistant', message: { id, content, usage: { input_tokens: 10, output_tokens: 2 } } });
const render = (...chunks: string[]) => {
  const renderer = createClaudeRenderer();
  return chunks.map((chunk) => renderer.render(chunk));
};

test('events become lines of the pane, prose also goes to the chat', () => {
  const init = {
    type: 'system',
    subtype: 'init',
    tools: ['a', 'b'],
    mcp_servers: [{ name: 'evu', status: 'connected' }],
  };
  const [started, turn, results, end, nextTurn] = render(
    line(init),
    assistant(
      'r1',
      { type: 'text', text: ' One ' },
      { type: 'text', text: 'Two' },
      {
        type: 'tool_use',
        name: 'mcp__evu__pane_create',
        input: { adapter: 'codex', missionId: 'm', effort: 'medium' },
      },
      { type: 'tool_use', name: 'mcp__evu__ask_user', input: { question: 'Which colour?' } }, // which the app shows
      { type: 'tool_use', name: 'Read', input: { file_path: 'src/shop.ts', limit: 9 } },
      { type: 'tool_use', name: 'Grep', input: { path: 'src', pattern: 'cart' } },
      { type: 'tool_use', name: 'mcp__figma__get', input: { paneId: '', title: 'T' } },
    ),
    line({
      type: 'user',
      message: {
        content: [
          { type: 'tool_result', content: 'fine' },
          {
            type: 'tool_result',
            content: [{ type: 'text', text: '{\n  "ok": false, "code": "X", "message": "No room" }' }],
          },
        ],
      },
    }),
    line({ type: 'result', total_cost_usd: 0.5 }),
    line(init),
  );
  expect(nextTurn!.text).toBe('');
  expect(plain(started!.text)).toBe('▸ maestro iniciado · 2 tools · mcp: evu:connected\r\n\r\n');
  expect(plain(turn!.text)).toBe(
    ' One \r\n\r\nTwo\r\n\r\n→ abrir painel · codex · medium\r\n→ perguntar a você\r\n→ Read(src/shop.ts)\r\n→ Grep(cart)\r\n→ mcp__figma__get()',
  );
  expect(turn!.say).toEqual(['One\n\nTwo']);
  expect(plain(results!.text)).toBe('\r\n  ✓ fine\r\n  ✗ No room\r\n');
  expect(plain(end!.text)).toBe('\r\n▪ turno concluído · ? turnos · $0.5000 (relatado pelo CLI)\r\n');
});

test('calls that were made together have one tick, and a refusal names its call', () => {
  const card = (id: string, title: string) => ({
    type: 'tool_use',
    id,
    name: 'mcp__evu__board_card_create',
    input: { title },
  });
  const result = (id: string, content: string) =>
    line({ type: 'user', message: { content: [{ type: 'tool_result', tool_use_id: id, content }] } });
  const fine = '{"ok":true}';
  const shown = render(
    assistant('r1', card('1', 'One')) + assistant('r1', card('2', 'Two'), card('3', 'Three')),
    result('1', fine) + result('3', '{"ok":false,"message":"No room"}') + result('2', fine),
    assistant('r2', card('4', 'Four')) + result('4', fine),
  ).map(({ text }) => plain(text));
  expect(shown).toEqual([
    '→ novo card · One\r\n→ novo card · Two\r\n→ novo card · Three',
    '\r\n  ✗ novo card · Three: No room\r\n  ✓\r\n',
    '→ novo card · Four ✓\r\n',
  ]);
});

test.each([
  ['{"issues":[{"id":7}]}', false, '✓'],
  ['[\n  {\n    "id": 7', false, '✓'], // cut by the CLI
  ['[draft] two pages', false, '✓ [draft] two pages'],
  ['{"error":"no such issue"}', true, '✗ {"error":"no such issue"}'],
  ['{"ok":false,"message":"No title"}\n\nThe input schema is: {"type":"object"}', true, '✗ No title'],
])('the answer %s is shown as data only where it is all that tells why', (content, failed, shown) => {
  const result = { type: 'tool_result', content, is_error: failed };
  expect(plain(render(line({ type: 'user', message: { content: [result] } }))[0]!.text).trim()).toBe(shown);
});

test('a response is booked once, however many events tell of it', () => {
  const usages = render(assistant('r1'), assistant('r1') + assistant('r2'), assistant(undefined), assistant(undefined));
  expect(usages.map(({ usage }) => usage?.input ?? 0)).toEqual([10, 10, 10, 10]);
});

test('the result adds the output that its turn has not booked, and the start names the model', () => {
  const init = line({ type: 'system', subtype: 'init', model: 'claude-opus-5-5[1m]' });
  const result = line({ type: 'result', usage: { input_tokens: 20, output_tokens: 100 } });
  const [started, , rest, whole] = render(init, assistant('r1') + assistant('r2'), result, assistant('r3') + result);
  const common = { cacheRead: 0, cacheWrite: 0, model: 'claude-opus-5-5' };
  expect(started!.usage).toEqual({ ...common, input: 0, output: 0, isRest: true });
  expect(rest!.usage).toEqual({ ...common, input: 0, output: 96, isRest: true });
  expect(whole!.usage).toEqual({ ...common, input: 10, output: 100 });
});

test('at the end of a turn, what the CLI says it has cost so far holds', () => {
  const init = line({ type: 'system', subtype: 'init', model: 'claude-opus-5-5' });
  const ended = (cost: number) => line({ type: 'result', total_cost_usd: cost });
  const [, first, second] = render(init, assistant('r1') + ended(0.5), ended(0.75));
  expect(first!.usage).toMatchObject({ input: 10, correction: expect.closeTo(0.49992) });
  expect(second!.usage).toMatchObject({ input: 0, isRest: true, correction: 0.25 });
});

test('the output of a response is booked when it ends, not with the turn', () => {
  const piece = (event: object) => line({ type: 'stream_event', event });
  const ended = (output: number) => piece({ type: 'message_delta', usage: { output_tokens: output } });
  const start = piece({ type: 'message_start' });
  const result = line({ type: 'result', usage: { output_tokens: 1000 } });
  const usages = render(
    start + assistant('r1'),
    ended(700),
    start + ended(300),
    result,
    start + assistant('r2') + ended(5),
  );
  expect(usages.map(({ usage }) => usage?.output)).toEqual([2, 698, 300, undefined, 5]);
});

test('a warning in the middle of an event harms neither', () => {
  const renderer = createClaudeRenderer();
  let shown = '';
  let booked = 0;
  const output = new RunOutput((chunk) => {
    const { text, usage } = renderer.render(chunk);
    shown += plain(text);
    booked += usage?.input ?? 0;
  });
  const event = assistant('r1', { type: 'text', text: 'Hi' });
  output.stdout(event.slice(0, 20));
  output.stderr('a warn');
  output.stderr('ing\nhalf');
  output.stdout(event.slice(20));
  expect([shown, booked]).toEqual(['Hi\r\n\r\na warning\r\n', 10]);
  output.stdout('cut');
  output.processEnded();
  expect(shown).toBe('Hi\r\n\r\na warning\r\ncut\r\nhalf\r\n');
});

test('what is no event is shown or left out', () => {
  expect(plain(render('oops\n12\nnull\n\n[]\n{"type":"new"}\n')[0]!.text)).toBe('oops\r\n');
});
