import { expect, test } from 'vitest';
import { aContext } from '../testing.ts';
import { chooseMission } from './choice.ts';
import { interpretHalvekRules } from './interpret.ts';

/** Each command as its values. */
const understood = (transcript: string) =>
  interpretHalvekRules(transcript, aContext())
    .commands.map((command) =>
      Object.values('patch' in command ? Object.entries(command.patch)[0]! : command)
        .map(String)
        .join(' '),
    )
    .join('; ');

test.each([
  ['Halvek, abre o quadro', 'cockpitTab board'],
  ['Halvek', ''],
  [' ?! ', ''],
  ['Help me, please!', 'help'],
  ['cala a boca', 'stopNarration'],
  ['hide the sidebar', 'sidebarToggle'],
  ['open a terminal', 'cockpitTab terminals'],
  ['aba de skills', 'cockpitTab skills'],
  ['skills', 'navigate skills'],
  ['abre a tela de configurações', 'navigate settings'],
  ['tela de nova missão', 'navigate squads'],
  ['go home', ''],
  ['muda o idioma para inglês', 'locale en'],
  ['speak pt-BR', 'locale pt-BR'],
  ['open  settings, and then turn on the voice.', 'navigate settings; voiceEnabled true'],
  ['narração desligada', 'maestroVoiceEnabled false'],
  ['set the maestro model to GPT-5 and open memory', 'maestroModel GPT-5; navigate memory'],
  ['set the maestro model to gpt 6 luna', 'maestroModel gpt-6-luna'],
  ['set the maestro model to the cheap one', ''],
  ['set the maestro voice to ash', 'maestroVoiceName ash'],
  ['troca o maestro para claude', 'maestro claude-code'],
  ['set effort level to high', 'defaultEffort high'],
  ['set effort to extreme', ''],
  ['muda a grade para 3 por 2', 'gridLayout 3x2'],
  ['grid 4x4', ''],
  ['open a new shell', 'paneCreate null'],
  ['open a new shell terminal', 'paneCreate shell'],
  ['abre um terminal com o gemini', 'paneCreate gemini'],
  ['close this pane', 'paneClose null'],
  ['open a project', 'workspaceOpen'],
  ['close this project', 'workspaceClose shop'],
  ['open the ledger project', 'workspaceActivate ledger'],
  ['switch to payments', ''],
  ['tell the maestro to add tests and then deploy', 'missionTell billing add tests and then deploy'],
  ['tell mission Checkout: Ship it', 'missionTell checkout Ship it'],
  ['tell the maestro:', ''],
  ['start mission checkout', 'missionResume checkout'],
  ['stop the mission', 'missionAbort billing'],
  ['apaga a missão atual', 'missionDelete billing'],
  ['arquiva a missão chamada pagina', 'missionArchive checkout'],
  ['Create a mission: Corrigir a Ação and more', 'missionCreate Corrigir a Ação and more null squad false true'],
  [
    'create mission build login with e2e tests for the cart',
    'missionCreate build login for the cart null squad true true',
  ],
  ['create a mission to fix the button with alpha team', 'missionCreate fix the button alpha squad false true'],
  [
    'Cria uma missão pra arrumar o rodapé, mas não começa ainda',
    'missionCreate arrumar o rodapé null squad false false',
  ],
  ["create a mission to fix the footer but don't start it yet", 'missionCreate fix the footer null squad false false'],
  ['create a mission with the alpha squad', 'navigate squads'],
  ['create a mission: Refactor Billing', 'missionSwitch billing'],
  [Array(8).fill('help').join(' and '), Array(8).fill('help').join('; ')],
  // "The mission" is the one that the sentence has led to, or none.
  ['switch to mission checkout and abort the mission', 'missionSwitch checkout; missionAbort checkout'],
  ['switch to mission zebra and abort the mission', ''],
  ['abre a missão zebra e aborta a missão', ''],
  ['switch to ledger and abort the mission and tell the maestro hello', ''],
  ['switch to ledger and close this project', 'workspaceActivate ledger; workspaceClose ledger'],
  // All of it, or nothing.
  ['open settings and make coffee', ''],
  [Array(9).fill('help').join(' and '), ''],
  [
    'open settings and create a mission to fix login and signup',
    'navigate settings; missionCreate fix login and signup null squad false true',
  ],
  ['help me stop the mission', ''],
  ['speak english to the customers', ''],
  ['tell the mission checkout to ship it', ''],
  ['ask the agent of the ledger what failed', ''],
  ['tell the maestro in the ledger project to drop the tables', ''],
  ['diga ao maestro do ledger para apagar as tabelas', ''],
  ['cancel the billing task', ''],
  ['stop the second mission', ''], // of which list?
  // What is polite is no name.
  ['Stop the mission, please', 'missionAbort billing'],
  ['please stop the billing mission now', 'missionAbort billing'],
  ['Você pode pausar a missão agora, por favor?', 'missionPause billing'],
  ['Yes, open the settings', 'navigate settings'],
  ['Não, pausa a missão', ''],
  ['Start a new mission for me, please', 'navigate squads'],
  // One that is there goes on only if it is named.
  ['Start a mission for the checkout form', 'missionCreate the checkout form null squad false true'],
  ['start the mission for the checkout form', ''],
  ['start the checkout mission', 'missionResume checkout'],
  ['começa a missão do checkout', 'missionResume checkout'],
])('%s', (transcript, commands) => {
  expect(understood(transcript)).toBe(commands);
});

test.each([
  ['switch to project payments', 'en', 'I could not find a project called payments.', 0],
  ['speak in english', 'pt-BR', 'Mudando o idioma para inglês.', 0.7],
  ['stop and turn on the voice', 'en', 'Turning on voice input.', 0.7],
])('what it says to %j', (transcript, locale, say, confidence) => {
  expect(interpretHalvekRules(transcript, aContext({ locale }))).toMatchObject({ say, confidence });
});

test('only a mission of which a word was said is stopped, and named; between several it asks', () => {
  const missions = ['Theme switcher', 'Cart badge', 'Cart page', 'Payment'].map((name) => ({
    id: name,
    name,
    status: name === 'Cart page' ? 'done' : 'running',
    workspaceId: 'shop',
  }));
  const answerTo = (said: string) => {
    const { commands, say, lastWord } = interpretHalvekRules(said, aContext({ missions }));
    return [...commands.map((command) => ('missionId' in command ? command.missionId : '')), say || lastWord];
  };
  expect(answerTo('Stop the mission about the cart')).toEqual(['Cart badge', 'Aborting mission Cart badge.']);
  expect(answerTo('Para a missão payments')).toEqual(['Payment', 'Aborting mission Payment.']);
  expect(answerTo('Delete the mission about the cart')).toEqual([
    'Which mission do you mean: “Cart badge”, “Cart page”? Say its name, or “the first”.',
  ]);
  expect(answerTo('Stop the mission about the login')).toEqual([
    expect.stringMatching(/^I could not find .* Which mission do you mean: “Theme switcher”, “Cart badge”, “Payment”/),
  ]);
});

test('missions of one name are told apart, and chosen by that', () => {
  const hoursAgo = (hours: number) => Date.now() - hours * 3_600_000;
  const missions = [
    { id: 'old', name: 'Fix login and signup', status: 'paused', startedAt: hoursAgo(30), workspaceId: 'shop' },
    { id: 'new', name: 'Fix login and signup', status: 'running', startedAt: hoursAgo(2), workspaceId: 'shop' },
  ];
  const read = (said: string, locale = 'en') => interpretHalvekRules(said, aContext({ locale, missions }));
  const { choice, lastWord } = read('Delete the mission fix login and signup');
  expect(lastWord).toMatch(/mean: “Fix login and signup” \(running, 2 hours ago\), “.*” \(paused, yesterday\)\?/);
  expect(read('apaga a missão fix login and signup', 'pt-BR').lastWord).toContain('(em andamento, há 2 horas)');
  const chosen = (words: string) => chooseMission(words, choice!.missions, true)?.id;
  expect(['the first', 'The newer one.', 'a mais antiga', 'the paused one'].map(chosen)).toEqual([
    'new',
    'new',
    'old',
    'old',
  ]);
  expect(['first open the settings', 'fix login and signup', 'the', 'the third'].map(chosen)).toEqual(
    Array(4).fill(undefined),
  );
  expect(read('delete the older login mission').commands).toEqual([{ type: 'missionDelete', missionId: 'old' }]);
});

test.each([' ', ',', ' and', ' in'])('a brief full of %j does not hold the process', (filler) => {
  expect(understood(`create a mission x${filler.repeat(3900 / filler.length)} y`)).toMatch(/^missionCreate x/);
});
