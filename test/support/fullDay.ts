/**
 * A day on which all capabilities are in use at once, with a stand-in for every outside service. Its agents stay at work
 * until the test marks the "evening".
 *
 *   const day = await prepareDay();
 *   onTestFinished(day.end);
 *   const app = await day.start();
 *   const { phone, companion } = await day.setUp(app);
 *   const missionId = await day.begin(app);
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { answers, asksPeer } from '../bots/team.ts';
import { PANE_ANSWERS, startDecisionService } from '../peers/decisionService/server.ts';
import { Relay } from '../peers/phone/relay.ts';
import { PERSONAL_TOKEN, startProviders } from '../peers/providers.ts';
import { startVoiceServices } from '../peers/voiceServices/server.ts';
import { CUSTOMER_PAGES } from '../peers/webSite/customers.ts';
import { startWebSite } from '../peers/webSite/server.ts';
import { openWorkspace, prepareProject, startMission } from './agentsAtWork.ts';
import { freePort, openCompanion } from './companion.ts';
import { pairPhone } from './pairPhone.ts';
import { reviewNote, saveNote, showNote } from './teachNote.ts';
import { type App, startApp, until } from './window.ts';

export const BRIDGE_TOKEN = 'bridge-token-of-the-day';
export const PLUGIN_KEY = 'plugin-key-of-the-day';
export const TOKENS = {
  figma: `${PERSONAL_TOKEN}-figma`,
  supabase: `${PERSONAL_TOKEN}-supabase`,
  vercel: `${PERSONAL_TOKEN}-vercel`,
};
const SKILL = { name: 'Note for a customer', description: 'Finds a customer and saves a note.' };
const plugin = path.join(import.meta.dirname, '../peers/plugins/card-log');

/** Connects the workspace with Figma, Supabase and Vercel, each by a token of its own. */
const connectServices = (app: App) => {
  const figma = { id: 'f', name: 'F', mode: 'token', personalAccessToken: TOKENS.figma, fileUrls: [], notes: '' };
  const supabase = { id: 's', name: 'S', authMode: 'pat', personalAccessToken: TOKENS.supabase, notes: '' };
  const vercel = { id: 'v', name: 'V', authMode: 'token', accessToken: TOKENS.vercel, notes: '' };
  const none = { organizationId: null, projectRef: null, teamId: null, projectId: null, projectName: null };
  return app.evaluate(`(async () => {
    const { activeWorkspaceId: id } = await evu.app.snapshot();
    await evu.workspace.setFigmaSources(id, [${JSON.stringify(figma)}]);
    await evu.supabase.connect(id, ${JSON.stringify({ ...supabase, ...none })});
    await evu.vercel.connect(id, ${JSON.stringify({ ...vercel, ...none })});
  })()`);
};

const script = (missionId: string) => ({
  maestro: [
    [
      { mcp: 'mission_plan_set', args: { missionId, tasks: [{ title: 'Greeting' }] } },
      {
        mcp: 'board_columns_set',
        args: { missionId, columns: ['Backlog', 'In development', 'Done'] },
        save: { backlog: 'columns.0.columnId', dev: 'columns.1.columnId', done: 'columns.2.columnId' },
      },
      {
        mcp: 'board_card_create',
        args: { missionId, columnId: '$backlog', type: 'task', title: 'Greeting' },
        save: { card: 'cardId' },
      },
      { mcp: 'pane_create', args: { cardId: '$card' }, save: { pane: 'paneId' } },
      { mcp: 'board_card_update', args: { cardId: '$card', assigneePaneId: '$pane' } },
      { mcp: 'board_card_move', args: { cardId: '$card', columnId: '$dev' } },
      {
        mcp: 'pane_send',
        args: { paneId: '$pane', prompt: 'Go.', briefing: { cardId: '$card', task: { files: ['index.html'] } } },
        expect: { sent: true, briefingError: null },
      },
      { say: 'Planned.' },
      { await: 'reported' },
      { mcp: 'mission_inbox', expect: { reports: [{ status: 'done' }] } },
      { mcp: 'board_card_move', args: { cardId: '$card', columnId: '$done' } },
      { mcp: 'ask_user', args: { question: 'Close it?', choices: ['Encerrar', 'Continuar'], closeMission: true } },
    ],
    [{ mcp: 'mission_finish', args: { missionId, summary: 'The page greets' } }],
  ],
  pane: [
    [
      { run: 'echo Hello > index.html' },
      { mcp: 'list_projects', server: 'supabase', expect: { list: [{ name: 'shop' }] } },
      { mark: 'built' },
      { await: 'evening' },
      { mcp: 'agent_report', args: { status: 'done', summary: 'It greets', cardId: '$card' } },
      { usage: [50_000, 900] },
      { mark: 'reported' },
    ],
  ],
  'bot:Ada': [
    [
      { mcp: 'bot_skill_list', save: { skill: 'skills.0.skillId' } },
      {
        mcp: 'bot_skill_run',
        args: { skillId: '$skill', params: { customer: 'Ana Costa', note: 'Wants an offer' } },
        expect: { status: 'done' },
      },
      ...asksPeer('trains'),
      { say: 'It is noted, and the train leaves at 07:10.' },
    ],
  ],
  'bot:Rail': [
    [
      { mcp: 'computer_elements', server: 'evu-desktop', expect: { screen: { $match: 'New note' } } },
      { mark: 'looked' },
      { await: 'evening' },
      answers('The first train leaves at 07:10.'),
    ],
  ],
});

export const prepareDay = async () => {
  const home = prepareProject();
  const { folder, project } = home;
  const [site, voice, providers, decisions, relay, companion, port] = await Promise.all([
    startWebSite(),
    startVoiceServices(),
    startProviders(),
    startDecisionService({ tls: folder }),
    new Relay().start(),
    openCompanion(),
    freePort(),
  ]);
  const everythingStops = async () => {
    site.close();
    voice.stop();
    providers.stop();
    await Promise.all([decisions.stop(), relay.kill()]);
  };
  Object.assign(site.pages, CUSTOMER_PAGES);
  decisions.reply = { answers: PANE_ANSWERS };
  decisions.others = voice.listener;
  mkdirSync(`${folder}/tmp`);
  const npx = path.join(import.meta.dirname, '../peers/npx.ts');
  writeFileSync(`${folder}/bin/npx`, `#!/bin/sh\nexec '${process.execPath}' '${npx}'\n`, { mode: 0o755 });
  const env = {
    ...home.env,
    TMPDIR: `${folder}/tmp`,
    ...voice.env,
    ...providers.env,
    ...decisions.env,
    EVU_DESKTOP_DRIVER: 'fake',
    EVU_REMOTE_API_URL: relay.url,
    EVU_BRIDGE: '1',
    EVU_BRIDGE_PORT: `${port}`,
    EVU_BRIDGE_TOKEN: BRIDGE_TOKEN,
    EVU_BRIDGE_ORIGINS: companion.origin,
  };
  const bridge = `http://127.0.0.1:${port}`;
  const isAtWork = () => home.isMarked('built') && home.isMarked('looked');
  let app: App | undefined;

  return {
    ...home,
    env,
    bridge,
    site,
    voice,
    decisions,
    relay,
    start: async (): Promise<App> => (app = await startApp({ folder, env })),
    end: async () => {
      await app?.discard();
      await Promise.all([everythingStops(), companion.close()]);
    },

    /** All outside services, and the site. */
    everythingStops,
    everythingComesBack: async () => {
      site.reopen();
      voice.restart();
      providers.restart();
      await Promise.all([decisions.listen(decisions.port), relay.start()]);
    },

    /** What a person does once. */
    setUp: async (app: App) => {
      await openWorkspace(app, project);
      await connectServices(app);
      writeFileSync(env.FAKE_CLI_SCRIPT, JSON.stringify({ claude: [[{ say: JSON.stringify(SKILL) }]] }));
      await showNote(app, site.origin);
      await reviewNote(app);
      await saveNote(app, SKILL.name);
      await app.evaluate(`(async () => {
        const capability = { summary: 'Finds trains' };
        await evu.bots.create({ name: 'Rail', capability, tools: { desktop: true } });
        const botId = (await evu.bots.list()).bots.find(({ name }) => name === 'Ada').id;
        await evu.bots.scheduleCreate({ botId, name: 'Offers', briefing: 'Note the offers', every: { value: 1, unit: 'hours' } });
        await evu.plugins.import({ kind: 'folder', value: '${plugin}' });
        await evu.plugins.setSettings({ pluginId: 'card-log', settings: { apiKey: '${PLUGIN_KEY}' } });
      })()`);
      const phone = await pairPhone(app, 'Pixel');
      const page = await companion.openTab(companion.origin, { bridge, token: BRIDGE_TOKEN });
      await page.evaluate(`follow('hello', 'mission:message')`);
      return { phone, companion: page };
    },

    /** Starts the mission and the scheduled bot. */
    begin: async (app: App): Promise<string> => {
      const missionId = await startMission(app, script);
      await app.evaluate(`evu.bots.schedules().then(({ schedules }) => evu.bots.scheduleRunNow(schedules[0].id))`);
      return missionId;
    },

    /** Whether the maestro, an executor and both bots are in mid-turn. */
    isAtWork,
    allAtWork: () => until('everybody at work', isAtWork),
  };
};
