/** The maestro's hands: it opens executors, gives them work, watches and answers them, and closes them. */
import { z } from 'zod';
import { stripAnsi } from '../../panes/detect.ts';
import { showsAll } from '../../panes/lastAnswer.ts';
import type { ToolKit } from '../kit/index.ts';
import { describePending, ownerOf, PANE_POLL_MS, UserAsked } from '../kit/panes.ts';
import { isCalled } from '../kit/unheard.ts';
import { systemClock, type WaitClock } from '../kit/waitClock.ts';
import { defineTool, fail } from '../tool.ts';
import { fleetTools } from './fleet.ts';
import { paneCreateTool } from './paneCreate.ts';
import { paneSendTool } from './paneSend.ts';

const lastLines = (text: string, count: number) => {
  const written = text.split('\n').filter((line) => line.trim());
  return { text: written.slice(-count).join('\n'), leftOut: Math.max(0, written.length - count) };
};

const PaneOnly = z.object({ paneId: z.string() });

export const paneTools = (kit: ToolKit, clock: WaitClock = systemClock) => {
  const { state } = kit;
  /** What a pane's question adds to a result. */
  const questionOf = (paneId: string) => {
    const pending = state.panes.pendingPrompt(paneId);
    kit.news.seesQuestion(paneId);
    return pending && { needsAnswer: true, ...describePending(pending) };
  };

  return [
    defineTool({
      name: 'pane_list',
      title: 'List panes',
      description:
        'Lists the open panes with agent, model, status, accumulated cost and contextTokens, the size of the window that each carries. Those with owner "user" were opened by the user for themselves: read them if you need to, and leave them alone unless the user asks. Use it to find finished panes that should be closed: every further turn on a pane re-reads its whole context. Where memory is measured, a pane also has rssBytes (its live process tree), and the result has hostMemory, the numbers that pane_create admits on.',
      input: z.object({}),
      halvek: true,
      async handler(_args, ctx) {
        const memory = await kit.safeMemorySnapshot();
        const rss = new Map(memory?.panes.map(({ paneId, rssBytes }) => [paneId, rssBytes]));
        return {
          ok: true,
          panes: state
            .get()
            .panes.filter((pane) => kit.ownPane(ctx, pane))
            .map((pane) => ({
              paneId: pane.id,
              label: pane.label,
              ...ownerOf(pane),
              agent: pane.agentLabel ?? pane.adapter,
              model: pane.model,
              status: pane.status,
              usd: pane.metrics.usd,
              contextTokens: pane.metrics.contextTokens,
              missionId: pane.missionId,
              ...(rss.has(pane.id) && { rssBytes: rss.get(pane.id) }),
            })),
          ...(memory && { hostMemory: memory.host }),
        };
      },
    }),

    paneCreateTool(kit),
    paneSendTool(kit),

    defineTool({
      name: 'pane_read',
      title: 'Read a pane output',
      description:
        "Returns the last lines of the pane's terminal, without colour codes. Where they don't show all of the agent's last answer, `answer` holds it.",
      input: PaneOnly.extend({ lines: z.int().positive().max(400).default(60) }),
      halvek: true,
      async handler({ paneId, lines }, ctx) {
        kit.guardPane(ctx, paneId);
        const answer = await state.panes.lastAnswer(paneId);
        if (ctx.missionId !== null) kit.news.seesQuestion(paneId);
        const output = state.panes.screenText(paneId) ?? stripAnsi(state.panes.scrollback(paneId));
        if (!output.trim()) return fail('NO_PANE', `No output for pane "${paneId}".`);
        const shown = lastLines(output, lines).text;
        if (showsAll(shown, answer)) return { ok: true, output: shown };
        const { text, leftOut } = lastLines(answer, lines);
        const note = leftOut > 0 ? `[${leftOut} earlier lines are left out: ask for more \`lines\`]\n` : '';
        return { ok: true, output: shown, answer: note + text };
      },
    }),

    defineTool({
      name: 'pane_status',
      title: 'Pane status',
      description:
        'Current status of a pane, its accumulated metrics, and contextTokens, the window that it carries and re-reads each turn.',
      input: PaneOnly,
      handler({ paneId }, ctx) {
        const { status, metrics } = kit.guardPane(ctx, paneId);
        const { usd, inputTokens, outputTokens, turns, contextTokens } = metrics;
        return { ok: true, status, usd, inputTokens, outputTokens, turns, contextTokens, ...questionOf(paneId) };
      },
    }),

    defineTool({
      name: 'pane_wait',
      title: 'Wait for a pane',
      description:
        'Blocks until one pane goes idle, the user writes (`userMessages`) or the time runs out, and returns the new `reports` of executors, already marked read. Only for when a single pane is live: blocking on one pane stalls the fleet, so watch several with pane_wait_any.',
      input: PaneOnly.extend({ timeoutMs: z.int().positive().max(600_000).default(120_000) }),
      async handler({ paneId, timeoutMs }, ctx) {
        kit.guardPane(ctx, paneId);
        const deadline = clock.now() + timeoutMs;
        while (clock.now() < deadline && !ctx.signal?.aborted) {
          const pane = state.panes.findPane(paneId);
          if (!pane) return fail('NO_PANE', `Pane "${paneId}" is gone.`);
          const { status, metrics } = pane;
          const standing = kit.news.standing(paneId);
          // Who has heard of a question that only the person can answer, waits for that.
          if (standing !== 'works' && !(standing === 'asks' && !kit.news.isNews(paneId))) {
            const unknown = { needsAnswer: true, question: '(question not captured)', choices: [] };
            const question = status === 'waiting_for_input' && (questionOf(paneId) ?? unknown);
            kit.news.tell(paneId);
            const reports = ctx.missionId
              ? state.inbox.inboxList(ctx.missionId, { unreadOnly: true, markRead: true })
              : [];
            return { ok: true, status, usd: metrics.usd, ...question, reports };
          }
          if (isCalled(state, ctx)) return { ok: true, status, usd: metrics.usd };
          await clock.sleep(Math.min(PANE_POLL_MS, deadline - clock.now()), ctx.signal);
        }
        return fail('TIMEOUT', `Pane still busy after ${timeoutMs}ms.`);
      },
    }),

    ...fleetTools(kit, clock),

    defineTool({
      name: 'pane_answer',
      title: 'Answer a pane question',
      description:
        'Answers the question that blocks an executor. You are the coordinator: decide on your own, without waiting for the human. Use choice (counted from 1) for menus and text for free answers.',
      input: PaneOnly.extend({
        choice: z.int().positive().optional().describe('Option index, starting at 1'),
        text: z.string().optional().describe('Free-form answer, when there is no menu'),
        userAsked: UserAsked,
      }),
      destructive: true,
      async handler({ paneId, choice, text, userAsked }, ctx) {
        const pane = kit.guardPane(ctx, paneId, { writes: true, userAsked });
        if (choice === undefined && text === undefined) return fail('NO_ANSWER', 'Provide `choice` or `text`.');
        if (state.panes.pendingPrompt(paneId)?.kind === 'password') {
          return fail(
            'PASSWORD_PROMPT',
            'This pane is waiting for a PASSWORD, which only the human types in the UI — it never passes through the maestro. Do not answer; wait with pane_wait until the user unblocks the pane.',
          );
        }
        if (kit.news.asksUnseen(paneId)) {
          const refusal = fail(
            'PANE_WAITING',
            'Nothing was answered, as you have not seen yet what the pane asks now. Answer this question.',
          );
          return { ...refusal, ...questionOf(paneId) };
        }
        kit.news.willAnswer(pane);
        const result = await state.panes.answerPane(paneId, choice ?? null, choice === undefined ? text! : null);
        if (result === 'taken') return { ok: true, answered: true };
        if (result === 'ignored' || result === 'inTheWay') {
          const refusal = fail(
            'PANE_WAITING',
            result === 'ignored'
              ? 'The answer was typed, but the pane still asks. Look at its screen with pane_read. An answer in own words goes into `text`.'
              : 'Nothing was typed, as the user has begun to type there. Answer once that text is gone, which pane_read shows.',
          );
          return { ...refusal, ...questionOf(paneId) };
        }
        const refused = state.panes.pendingPrompt(paneId); // it stays when there is no such choice
        if (!refused) return fail('NOT_WAITING', 'This pane is not waiting for an answer right now.');
        const { length } = refused.choices;
        return fail(
          'NO_ANSWER',
          length ? `Provide a \`choice\` from 1 to ${length}.` : 'Provide `text`: it has no choices.',
        );
      },
    }),

    defineTool({
      name: 'pane_close',
      title: 'Close pane',
      description:
        'Ends the pane and its CLI process; do it when the task is finished. A pane that still works is refused with PANE_BUSY: pane_wait_any returning does not mean that every pane has finished, so close only the ids that it listed in `ready`. Use force only for a genuinely stuck pane that you are replacing (a stalled reviewer, a usage-limit freeze).',
      input: PaneOnly.extend({ force: z.boolean().optional(), userAsked: UserAsked }),
      destructive: true,
      async handler({ paneId, force, userAsked }, ctx) {
        const { status } = kit.guardPane(ctx, paneId, { writes: true, userAsked });
        const waiting = state.panes.waitingPrompts(paneId);
        if (!force && waiting > 0) {
          return fail(
            'PANE_BUSY',
            `${waiting} prompt(s) still wait in this pane's line. Wait until it has done them, or call again with force=true to drop them.`,
          );
        }
        if (await state.panes.holdsText(paneId)) {
          return fail(
            'UNSAVED_TEXT',
            'This pane holds text that the user has typed and not saved or sent, so it stays open, also with force=true. Leave it to them. An agent that must stop there is told so by pane_send with interrupt=true.',
          );
        }
        if (force || kit.news.standing(paneId) !== 'works') {
          const closed = await state.panes.closePane(paneId);
          kit.news.tell(paneId);
          return { ok: true, closed };
        }
        return fail(
          'PANE_BUSY',
          `Pane is still working (status "${status}") — closing it now discards the work and the report. pane_wait_any returns as soon as ANY pane is ready, so close only the ids it listed in \`ready\`. If this pane is genuinely stuck and you are replacing it, call again with force=true.`,
        );
      },
    }),
  ];
};
