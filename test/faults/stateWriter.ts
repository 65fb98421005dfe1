/** Changes the state in the given folder without a pause, until it is killed. Prints each change once it is made. */
import { BotConversation, BotMessage } from '@halvek/shared/domain/bot/conversation';
import { AppState } from '../../src/main/state/index.ts';
import { createSqliteRepository } from '../../src/main/state/repository/index.ts';
import { aCard, FakePanes } from '../../src/main/state/testing.ts';

const repo = createSqliteRepository({ folder: process.argv[2]!, secrets: null });
const snapshot = await repo.load();
snapshot.boardCards = ['a', 'b', 'c'].map((id) => aCard({ id }));
snapshot.botConversations = [BotConversation.parse({ id: 'c', botId: 'b', title: 'T', createdAt: 1, updatedAt: 1 })];
const state = new AppState({ snapshot, repo, panes: new FakePanes(), broadcast: () => {} });

setInterval(() => {
  const now = Date.now();
  for (const card of snapshot.boardCards) card.updatedAt = now;
  state.persist('boardCards');

  const message = { id: crypto.randomUUID(), conversationId: 'c', botId: 'b', role: 'user', text: 'x', runId: 'r' };
  repo.appendBotMessage(BotMessage.parse({ ...message, createdAt: now }));
  snapshot.botConversations[0]!.messageCount += 1;
  state.persist('botConversations');
  console.log(now);
}, 50);
