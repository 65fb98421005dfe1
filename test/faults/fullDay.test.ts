/** What happens to the app in the middle of a day on which everything is in use; `killedDay.test.ts` kills it. */
import { lstatSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { startedIn } from '../support/agentsAtWork.ts';
import { BRIDGE_TOKEN, PLUGIN_KEY, prepareDay, TOKENS } from '../support/fullDay.ts';
import { quitsClean } from '../support/quitsClean.ts';
import { answer, openAddresses } from '../support/strangers.ts';
import { lacks } from '../support/systemPackages.ts';
import { type App, portFile } from '../support/window.ts';

const KEYS = { openaiApiKey: 'marked-openai-key', geminiApiKey: 'marked-gemini-key', groqApiKey: 'marked-groq-key' };
const PASSWORD = 'marked-password';

/** Fills in every key that the settings take, and a password at the site. */
const enterSecrets = async (app: App, site: string) => {
  await app.evaluate(`(async () => {
    const { workspaces: [{ id: workspaceId }] } = await evu.app.snapshot();
    await evu.settings.set(${JSON.stringify(KEYS)});
    const { accounts: [{ id: accountId }] } = await evu.webSessions.list();
    await evu.webSessions.openAccount({ accountId, workspaceId });
  })()`);
  const page = await app.pageAt(site);
  await page.send('Page.navigate', { url: `${site}/login` });
  await page.click('input[name=user]');
  await page.type(`tester\t${PASSWORD}`);
  await page.click('Sign in');
};

const filesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' }).flatMap((name): [string, string][] => {
    const file = lstatSync(`${folder}/${name}`, { throwIfNoEntry: false });
    return file?.isFile() ? [[name, readFileSync(`${folder}/${name}`, 'latin1')]] : [];
  });

test.skipIf(lacks('certificates'))(
  'strangers, outages and a crash of the browser change nothing, no secret strays, and the evening leaves nothing',
  async () => {
    const day = await prepareDay();
    onTestFinished(day.end);
    const { folder, relay, decisions, voice, site } = day;
    const app = await day.start();
    const { phone, companion } = await day.setUp(app);
    await enterSecrets(app, site.origin);
    await day.begin(app);
    await day.allAtWork();

    // Strangers at every door but the test's own
    const ownDoor = Number(readFileSync(portFile(folder), 'utf8').split('\n')[0]);
    const doors = startedIn(folder).flatMap(({ pid }) => openAddresses(pid).filter((address) => address !== ownDoor));
    expect(doors.length).toBeGreaterThan(5);
    const words = ['GET / HTTP/1.1\r\nHost: localhost\r\n\r\n', '{"id":1,"method":"listTools","token":"x"}\n'];
    const answers = await Promise.all(doors.flatMap((door) => words.map((one) => answer(door, one))));
    expect(answers.filter((text) => /"ok":true|^HTTP\S+ [23]/.test(text))).toEqual([]);

    // Secrets
    const places: Record<string, string> = {
      ...Object.fromEntries(filesIn(folder)),
      log: app.log,
      processes: JSON.stringify(startedIn(folder)),
      relay: relay.seen.join(),
      decisions: JSON.stringify(decisions.frames),
      voice: JSON.stringify(voice.bodies('/v1/voice/interpret')),
      companion: JSON.stringify(await companion.evaluate(`api('GET', '/api/snapshot').then((all) => [all, heard])`)),
    };
    const placesOf = (secret: string) => Object.keys(places).filter((place) => places[place]!.includes(secret));
    const everywhere = [...Object.values(KEYS), TOKENS.figma, PASSWORD, BRIDGE_TOKEN, PLUGIN_KEY, 'Phoned yesterday'];
    expect(await app.evaluate('evu.settings.get()')).toMatchObject(KEYS);
    expect(site.got('/login').map((form) => form.get('password'))).toContain(PASSWORD);
    expect(everywhere.flatMap(placesOf)).toEqual([]);
    expect([decisions.key, phone.qr.ps].map(placesOf)).toEqual([['relay'], ['relay']]);
    // The agents' own settings, which go with them
    const ofAgents = [TOKENS.supabase, TOKENS.vercel].flatMap(placesOf);
    expect(ofAgents).not.toEqual([]);
    expect(ofAgents.filter((place) => !/^tmp\/evu-(?:maestro|pane-mcp)-\w+\/mcp.json$/.test(place))).toEqual([]);
    expect(ofAgents.filter((place) => statSync(`${folder}/${place}`).mode & 0o077)).toEqual([]);

    // All that lies outside goes, and comes back
    await app.click('Settings');
    await app.sees('Online');
    await day.everythingStops();
    await app.sees('Connecting…');
    expect(await app.evaluate(`__halvek.run('open settings')`)).toEqual({ say: 'Opening settings.' });
    await day.everythingComesBack();
    await app.sees('Online', 90_000);
    await phone.connect();
    await phone.call('snapshot');
    await decisions.connected();

    // The browser goes, and the work goes on
    const atWork = () =>
      app.evaluate(`Promise.all([evu.plugins.integrationStatus(), evu.bots.activeRuns(), evu.app.snapshot()]).then(
        ([{ statuses }, { runs }, { panes }]) => [
          statuses[0].pid, runs[0].runId, ...panes.flatMap(({ id, adapter, status }) => (adapter === 'browser' ? [] : [id, status])),
        ])`);
    const before = await atWork();
    await app.crash('Browser.crash');
    expect(await atWork()).toEqual(before);
    await app.click('Card Log · Moves');
    await (await app.pageAt('http://card-log.plugin.localhost/')).sees('Moved: Greeting');
    await app.evaluate(`Promise.all([evu.webSessions.list(), evu.app.snapshot()]).then(([{ accounts }, { workspaces }]) =>
      evu.webSessions.openAccount({ accountId: accounts[0].id, workspaceId: workspaces[0].id }))`);
    await app.pageAt(site.origin);

    // The evening
    day.mark('evening');
    const schedule = () => app.evaluate('evu.bots.schedules().then(({ schedules }) => schedules[0])');
    await expect.poll(schedule, { timeout: 70_000 }).toMatchObject({ lastStatus: 'ok' });
    expect(day.failures()).toBeNull(); // the end will cut off what agents ask just then
    await quitsClean(app);
    expect(app.log).not.toMatch(/exception|rejection/i);
  },
);
