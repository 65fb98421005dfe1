import { once } from 'node:events';
import { WebSocket } from 'ws';
import { CATALOG } from '../../src/main/catalogue/catalogue.ts';
import { buildDelegationAsk } from '../../src/main/decisions/asks.ts';
import { buildDecisionContext } from '../../src/main/decisions/context.ts';
import { routingTask } from '../../src/main/decisions/routing.ts';
import { OvixClient } from '../../src/main/ovix/client/client.ts';
import { fetchTicket } from '../../src/main/ovix/client/ticket.ts';
import { ovixWsUrl } from '../../src/main/ovix/protocol.ts';
import { redactOvixText } from '../../src/main/ovix/redact.ts';
import { aMission, aSquad } from '../../src/main/state/testRecords.ts';
import { PANE_ANSWERS, startDecisionService } from '../peers/decisionService/server.ts';
import { compareCalls, type Comparison } from './compare.ts';

const HOSTILE = ['-eyJaaaaaaaa', '-----BEGIN PRIVATE KEY-----', '/home/', 'a://', '?a='];

/** A delegation that is never cached; against the same frame, sent and answered on a bare socket. */
const ask = async (): Promise<Comparison> => {
  const service = await startDecisionService();
  service.reply = { answers: PANE_ANSWERS };
  const credentials = { baseUrl: service.url, key: service.key, deviceId: 'the-client' };
  const client = new OvixClient({
    credentials: () => credentials,
    allowInsecureOrigin: () => true,
    startupJitterMs: 0,
  });
  client.start();
  await service.connected();
  const issued = await fetchTicket({ ...credentials, deviceId: 'the-bare-one' }, new AbortController().signal);
  const socket = new WebSocket(ovixWsUrl(service.url, (issued as { ticket: string }).ticket));
  await once(socket, 'message');

  const card = { id: 'c', title: 'Greeting page', description: 'Greet returning customers by name. '.repeat(20) };
  const context = buildDecisionContext({
    mission: aMission(),
    squad: aSquad({ agentIds: ['pilot', 'refactorer', 'reviewer'], modelPool: ['haiku', 'sonnet', 'opus'] }),
    adapter: 'claude',
    task: routingTask({ agent: null, effort: null, card }),
    catalogAgents: CATALOG.agents,
    constraints: { usableAdapters: [], defaultAdapter: null },
  });
  const delegation = buildDelegationAsk(context, { askModel: true, askAgent: true });
  let asked = 0;
  const ours = async () => {
    if (!(await client.ask({ ...delegation, state: { ...delegation.state, asked: asked++ } })))
      throw new Error('No answer');
  };
  await ours();
  const frame = JSON.stringify(service.asks[0]);
  const comparison = await compareCalls(ours, () => (socket.send(frame), once(socket, 'message')));
  await client.stop();
  await service.stop();
  return comparison;
};

const scrubbing = (length: number) => {
  const texts = HOSTILE.map((piece) => piece.repeat(length / piece.length));
  return () => texts.forEach((text) => redactOvixText(text));
};

export const decisions = async () => ({
  ask: await ask(),
  scrubbing: await compareCalls(scrubbing(200_000), scrubbing(20_000), 20),
});
