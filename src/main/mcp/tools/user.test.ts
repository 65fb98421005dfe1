import { describe, expect, test, vi } from 'vitest';
import type { ToolServices } from '../kit/services.ts';
import { aCli, aMission, aWorkspace, testTools } from '../kit/testing.ts';
import { assistantTools } from './assistant.ts';
import { dispatchHint, harnessTools } from './harness.ts';
import { userTools } from './user.ts';
import { speakPortuguese } from '../../state/testLanguage.ts';

speakPortuguese();

const fields = () => ({ workspaces: [aWorkspace()], missions: [aMission(), aMission({ id: 'm2' })] });

describe('ask_user', () => {
  test('shows and speaks the question, and lets the answer close the mission', async () => {
    const { call, state, snapshot, pushed } = testTools(userTools, fields());
    state.getSettings().maestroVoiceEnabled = true;
    const question = {
      question: 'Close it?',
      choices: ['Encerrar', 'Continuar'],
      context: 'All done',
      closeMission: true,
    };
    expect(await call('ask_user', question)).toMatchObject({ ok: true, asked: true, spoken: true });
    expect(pushed('user:notify')).toMatchObject([
      { message: 'Close it? Opções: Encerrar, Continuar. — All done', level: 'warn', missionId: 'm1' },
    ]);
    expect(pushed('voice:announce')[0]!.text).toContain(
      'Preciso de uma decisão sua: Close it? Opções: Encerrar, Continuar.',
    );
    expect(snapshot.missions[0]!.closeAskedAt).not.toBeNull();
    expect(state.missionLists.getMissionTalk('m1')).toMatchObject([
      { from: 'maestro', text: 'All done\nClose it? Opções: Encerrar, Continuar.', asks: true },
    ]);
  });

  test('only the last question is open: the answer to another closes no mission', async () => {
    const { call, state, snapshot } = testTools(userTools, fields());
    await call('ask_user', { question: 'Close it?', closeMission: true });
    await call('ask_user', { question: 'Shall I also update the README?' });
    state.missions.recordCloseAnswer('m1', 'yes');
    expect(snapshot.missions[0]).toMatchObject({ closeAskedAt: null, closeConfirmedAt: null });
  });

  test('needs a mission', async () => {
    const { call } = testTools(userTools, fields());
    expect(await call('ask_user', { question: 'Who?' }, {})).toMatchObject({ code: 'NO_MISSION' });
  });
});

describe('preview_services_set', () => {
  const shop = { label: 'Shop', url: 'http://localhost:3000' };
  test.each<[string, object, ToolServices, object]>([
    ['of another mission', { missionId: 'm2' }, {}, { code: 'FOREIGN_MISSION' }],
    ['without the companion', {}, {}, { code: 'PREVIEW_UNAVAILABLE' }],
    ['its own', {}, { runningServices: () => ({ setDeclared: (_id, services) => services }) }, { services: [shop] }],
    [
      'not an address of the web',
      {},
      {
        runningServices: () => ({
          setDeclared() {
            throw new Error('Service URL "x" must be http(s).');
          },
        }),
      },
      { code: 'BAD_URL', message: 'Service URL "x" must be http(s).' },
    ],
  ])('%s', async (_case, args, services, expected) => {
    const { call } = testTools(userTools, fields(), services);
    expect(await call('preview_services_set', { ...args, services: [shop] })).toMatchObject(expected);
  });
});

test.each([
  [['claude', 'codex'], 'codex', false, /chose "codex".*\(claude\)/],
  [['codex'], 'codex', false, /chose "codex".*\(none usable\)/],
  [['claude', 'gemini'], null, false, /now: claude, gemini\..*Pass adapter\+model explicitly in pane_create\.$/],
  [['claude', 'gemini'], null, true, /pass the `cardId`/],
  [['claude'], null, true, /^Only "claude" is usable/],
  [[], null, true, /ADAPTER_UNAVAILABLE/],
] as const)('with %j usable and the default %s, decisions %s', (usable, preferred, decisionsOn, hint) => {
  expect(dispatchHint(usable, preferred, decisionsOn)).toMatch(hint);
});

test("programs without a model of the mission's pool are not advised", async () => {
  const { call, state } = testTools(harnessTools, { missions: [aMission({ modelPool: ['gpt-6-sol', 'pro'] })] });
  const clis = (['claude', 'codex', 'gemini'] as const).map((adapter) => aCli({ adapter }));
  vi.spyOn(state.models, 'clisFresh').mockResolvedValue(clis);
  expect((await call('harness_detect')).dispatchHint).toMatch(/^Providers usable now: codex, gemini\./);
  clis.splice(1);
  expect((await call('harness_detect')).dispatchHint).toMatch(/refuse with MODEL_NOT_IN_POOL/);
});

describe('the assistant', () => {
  test('sees all missions, the newest first, with short briefs', async () => {
    const missions = [
      aMission({ id: 'old', startedAt: 1, brief: 'a'.repeat(400) }),
      aMission({ id: 'new', startedAt: 2, brief: 'a'.repeat(401), workspaceId: 'gone' }),
    ];
    const { call } = testTools(assistantTools, { workspaces: [aWorkspace()], missions });
    const overview = await call('app_overview', {}, { caller: 'halvek' });
    expect(overview.missions).toMatchObject([
      { id: 'new', brief: `${'a'.repeat(399)}…`, workspaceName: 'gone' },
      { id: 'old', brief: 'a'.repeat(400), workspaceName: 'project' },
    ]);
  });

  test('reads any mission, a maestro only its own', async () => {
    const { call } = testTools(assistantTools, fields());
    expect(await call('mission_detail', { missionId: 'm2' }, { caller: 'halvek' })).toMatchObject({ ok: true });
    expect(await call('mission_detail', { missionId: 'm2' })).toMatchObject({ code: 'FOREIGN_MISSION' });
    expect(await call('mission_detail', { missionId: 'x' }, {})).toMatchObject({ code: 'NO_MISSION' });
  });

  test('acts through its service alone', async () => {
    const executeCommands = vi.fn<() => Promise<object>>().mockResolvedValue({ ok: true, results: [] });
    const { call } = testTools(assistantTools, {}, { halvek: () => ({ executeCommands }) });
    expect(await call('halvek_execute', { commands: [{ type: 'help' }] })).toMatchObject({ ok: true });
    const absent = testTools(assistantTools);
    expect(await absent.call('halvek_execute', { commands: [{}] })).toMatchObject({ code: 'HALVEK_UNAVAILABLE' });
  });
});
