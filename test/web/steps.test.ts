import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { createBrowserPilot } from '../../src/main/browser/pilot/pilot.ts';
import { createToolKit } from '../../src/main/mcp/kit/index.ts';
import type { ToolServices } from '../../src/main/mcp/kit/services.ts';
import type { ToolDefinition } from '../../src/main/mcp/tool.ts';
import { browserStepTools } from '../../src/main/mcp/tools/browserSteps.ts';
import type { OvixAnswers } from '../../src/main/ovix/protocol.ts';
import { FakeOvixRuntime } from '../../src/main/ovix/scripted/runtime.ts';
import type { FakeOvixTurn } from '../../src/main/ovix/scripted/script.ts';
import { lacks } from '../support/systemPackages.ts';
import { type Browser, startBrowser } from './startBrowser.ts';
import { webOver } from './webOver.ts';

const yes = { type: 'noul', noul: 0.99 } as const;
const pick = (choice: string) => ({ type: 'choice', choice, confidence: 0.99 }) as const;
const clicks = (index: number) => ({ action_kind: pick('click'), which_element: pick(`${index}`), reachable: yes });
const SCROLLS = { action_kind: pick('scroll'), more_below: yes };
const always = (answers: OvixAnswers): FakeOvixTurn => ({ repeat: true, whenQuestions: Object.keys(answers), answers });

describe.skipIf(lacks('certificates'))('decided steps', () => {
  let browser: Browser;
  let it: ReturnType<typeof webOver>;
  beforeAll(async () => {
    browser = await startBrowser();
    Object.assign(browser.site.pages, {
      '/one': '<a href="/two">Next</a><a href="/old">Old</a><button>Press</button>',
      '/two': '<a href="/three">Next</a>',
      '/three': '<a href="/four">Next</a>',
    });
  });
  afterAll(() => browser.close());
  beforeEach(() => void (it = webOver(browser)));
  afterEach(() => it.stop());

  const decide = (...turns: FakeOvixTurn[]) => {
    const ovix = new FakeOvixRuntime({ turns });
    ovix.start();
    it.state.attachOvix(ovix);
    return ovix;
  };
  const step = (page: string) => it.call('page_step', { goal: 'Go on', url: browser.site.origin + page });

  test('a bot follows links until the goal is reached, and stops when nothing changes', async () => {
    decide({ when: '/three', answers: { goal_reached: yes } }, always(clicks(0)));
    const click = { action: 'click', index: 0, changed: true };
    expect(await step('/one')).toMatchObject({ steps: [click, click], stoppedBecause: 'goal_reached' });
    decide(always(SCROLLS));
    expect(await step('/one')).toMatchObject({ stepCount: 2, stoppedBecause: 'stuck' });
    decide();
    expect(await step('/one')).toMatchObject({ stepCount: 0, stoppedBecause: 'no_decision' });
    browser.site.pages['/asks'] = `<script>onclick = () => confirm('Leave the club?')</script><a href="/two">Next</a>`;
    browser.site.pages['/first'] = '<a href="/asks">Next</a>';
    decide(always(clicks(0)));
    const { stoppedBecause, note } = await step('/first');
    expect([stoppedBecause, note]).toEqual([
      'act_refused',
      expect.stringMatching(/The click WAS sent.*Do NOT repeat it/),
    ]);
  });

  test('what could do harm is never offered to the service', async () => {
    browser.site.pages['/harm'] = `<a href="/x">Log Out</a><button>D\u0435lete</button><button>P a y</button>
      <form><input aria-label="Name"><button>Save</button></form><a href="/two">Help</a>`;
    const ovix = decide(always(clicks(4)));
    expect(await step('/harm')).toMatchObject({ stepCount: 0, stoppedBecause: 'gate_refused' });
    expect(ovix.asks()[0]!.state).toMatchObject({ elements: ['5: link "Help"'], elements_withheld: 5 });
  });

  /** A pane of the maestro's on the first page. */
  const maestro = async () => {
    vi.stubEnv('EVU_OVIX_BROWSER_AUTOMATE', '1');
    vi.stubEnv('EVU_OVIX_BROWSER_SETTLE_MS', '0');
    onTestFinished(() => void vi.unstubAllEnvs());
    const ledger: object[] = [];
    const services = {
      browserPanes: () => it.panes,
      browserPilot: () => async () => createBrowserPilot(() => it.state.ovix),
      contextEngine: { store: { logAutomateStep: (entry: object) => ledger.push(entry) } },
    } as unknown as ToolServices;
    const tools: ToolDefinition[] = browserStepTools(createToolKit(it.state, services));
    const { id: paneId } = await it.state.panes.createPane({ workspaceId: it.workspaceId, adapter: 'browser' });
    const context = { caller: 'maestro', missionId: null, paneId: null, botId: null, server: null } as const;
    const call = async (name: string, args: object) => {
      await it.panes.require(paneId).load(`${browser.site.origin}/one`);
      return tools.find((tool) => tool.name === name)!.handler({ paneId, ...args }, context);
    };
    return { call, ledger };
  };

  test('the maestro follows a plain link, but no button and no redirect that signs out', async () => {
    const { call } = await maestro();
    const choose = (index: number) => {
      decide(always(clicks(index)));
      return call('browser_step', { goal: 'Go on' });
    };
    expect(await choose(0)).toMatchObject({ acted: true, url: `${browser.site.origin}/two` });
    expect(await choose(1)).toMatchObject({ refused: { net: 'redirect' } });
    expect(await choose(2)).toMatchObject({ refused: { net: 'activation', reason: 'not_a_link' } });
    expect(browser.site.requests.filter(({ path }) => path.includes('ogout'))).toEqual([]);
  });

  test('a plan is walked step by step into the ledger; nonsense from the gateway is one step', async () => {
    const { call, ledger } = await maestro();
    const next = { kind: 'navigate', intent: 'Next', successCriterion: 'Another page', goal: 'Go on' };
    let content = `\`\`\`json\n${JSON.stringify({ steps: [next, next, next] })}\n\`\`\``;
    const gateway = createServer(({ url, headers }, response) => {
      const isKnown = url === '/v1/chat/completions' && headers.authorization === 'Bearer key';
      response.writeHead(isKnown ? 200 : 401).end(JSON.stringify({ choices: [{ message: { content } }] }));
    });
    await once(gateway.listen(0, '127.0.0.1'), 'listening');
    onTestFinished(() => void gateway.close());
    const gatewayUrl = `http://127.0.0.1:${(gateway.address() as AddressInfo).port}/`;
    writeFileSync(browser.file('auth.json'), JSON.stringify({ agentKey: 'key', deviceId: 'device', gatewayUrl }));
    vi.stubEnv('EVU_AGENT_AUTH', browser.file('auth.json'));
    const automate = () => call('browser_automate', { mission: 'Get to the end' });

    decide(always(clicks(0)), always({ satisfied: yes }));
    expect(await automate()).toMatchObject({
      outcome: 'reached',
      url: `${browser.site.origin}/four`,
      budget: { stepsUsed: 3 },
    });
    const walked = { action: 'navigate', verdict: 'satisfied', recovery: 'advance' };
    expect(ledger.splice(0)).toMatchObject([walked, walked, walked]);

    content = 'I would rather not.';
    decide({ answers: SCROLLS }, always(clicks(0)), always({ stuck: yes }));
    expect(await automate()).toMatchObject({ outcome: 'stuck' });
    expect(ledger).toMatchObject([
      { stepId: 1, attempt: 1, action: 'scroll' },
      { stepId: 1, attempt: 1, action: 'navigate', recovery: 'retry_same_step' },
      { stepId: 1, attempt: 2, recovery: 'escalate' },
    ]);
  });
});
