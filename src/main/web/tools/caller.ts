/** What all web tools share: who calls, and how a failure is told. The rules lie behind the port. */
import { MAX_WEB_URL } from '@halvek/shared/domain/web/account';
import { WEB_ERROR_CODES as CODES } from '@halvek/shared/domain/web/guards';
import { text } from '@halvek/shared/schema';
import { z } from 'zod';
import type { FindLiveTurn } from '../../bots/contract.ts';
import { isBotCaller, serverOfCaller, WEB_MCP_SERVER } from '../../mcp/access.ts';
import { defineTool, fail, type ToolCallContext, type ToolDefinition } from '../../mcp/tool.ts';
import { WebSessionError } from '../../state/core/errors.ts';
import type { AppState } from '../../state/index.ts';
import type { WebCaller } from '../access.ts';
import type { WebListing, WebSessionToolPort } from '../toolPort.ts';
import { type Advice, NEXT_AFTER, reachingUser, WHILE_ANSWERING, WHILE_LOADING } from './advice.ts';
import { type FenceKind, safeWebMessage, wrapWebPage } from './fence.ts';

export interface WebToolHost {
  port: () => Promise<WebSessionToolPort>;
  liveTurn: FindLiveTurn;
  hasDecisions: () => boolean;
  records: Pick<AppState['web'], 'noteWebUse'>;
}

export interface WebCall {
  port: WebSessionToolPort;
  caller: WebCaller;
  context: ToolCallContext;
  /** Fires when the turn is stopped, or its CLI waits for the result no longer. */
  signal: AbortSignal;
}

export const accountId = z.string().min(1).describe('An accountId from web_account_list');
export const goHereFirst = text(1, MAX_WEB_URL)
  .optional()
  .describe('Optional: go here first. Must be on the SAME SITE as the account.');

export const leaveUnsaved = z
  .boolean()
  .optional()
  .describe(
    'Only after web/unsaved-text: leaves the page although text that YOU typed there is not saved. The user’s own text always stays.',
  );

type WebTool<Input extends z.ZodType> = Omit<ToolDefinition<Input>, 'handler'> & {
  advice?: Advice;
  run: (args: z.output<Input>, call: WebCall) => object | Promise<object>;
};

export const webTool = <Input extends z.ZodType>(host: WebToolHost, { advice, run, ...definition }: WebTool<Input>) =>
  defineTool({
    ...definition,
    callers: 'bot',
    bot: true,
    server: WEB_MCP_SERVER,
    async handler(args, context) {
      // The bridge has checked these two, but scripted bots call without it.
      if (!isBotCaller(context) || !context.botId)
        return fail(CODES.NOT_FOUND, 'The web-session tools are only callable by a bot session.');
      const server = serverOfCaller(context);
      if (server !== WEB_MCP_SERVER)
        return fail('BOT_DENIED', `This tool is not available on the "${server}" server of a bot session.`);
      const caller = host.liveTurn(context.botId);
      if (!caller)
        return fail(
          CODES.NO_SESSION,
          'This bot has no live turn, so there is nothing to open a login for. Do not retry.',
        );

      const signal = AbortSignal.any([caller.signal, ...(context.signal ? [context.signal] : [])]);
      const { accountId, url } = args as { accountId?: string; url?: string };
      const isText = definition.name === 'web_page_read'; // which needs no window
      const inWindow = definition.destructive === true || (url !== undefined && !isText);
      const noteUse = (code: string | null) =>
        accountId && host.records.noteWebUse(caller, { accountId, inWindow, code });
      const withNext = (next: unknown) => typeof next === 'string' && { next: reachingUser(caller, next) };
      try {
        const result: { next?: unknown } = await run(args, {
          port: await host.port(),
          caller: { ...caller, signal },
          context,
          signal,
        });
        if (definition.name !== 'web_session_check') noteUse(null); // which also works for somebody who is signed out
        return { ok: true, ...result, ...withNext(result.next) };
      } catch (error) {
        const refusal = error instanceof WebSessionError ? error : undefined;
        const code = refusal?.code ?? CODES.UNAVAILABLE;
        noteUse(code);
        const next = refusal?.next ?? advice?.[code] ?? NEXT_AFTER[code];
        return {
          ...fail(code, safeWebMessage(error instanceof Error ? error.message : String(error))),
          ...withNext(next),
        };
      }
    },
  });

/** Field by field: what stands beside a listing's record never reaches the model. */
export const elementsResult = (kind: FenceKind, page: WebListing, next: string) => {
  const { stateToken, actionsAllowed, truncated, window, readAt } = page;
  return {
    accountId: page.accountId,
    stateToken,
    actionsAllowed,
    elementCount: page.elements.length,
    truncated,
    ...(window && { window }),
    readAt,
    untrusted: true,
    page: wrapWebPage(kind, { ...page, newText: page.takeNewText() }),
    next: `${page.scan.awaitsAnswer ? WHILE_ANSWERING : page.scan.stillLoads ? WHILE_LOADING : ''}${
      actionsAllowed
        ? next
        : 'The user has NOT allowed you to act on this account, so web_page_act will refuse. To follow a link, give the address behind its name to web_page_read, or as `url` to web_page_elements. For anything else, tell them what you would do, and that they can turn on "let bots act here" for this account in Web accounts. Do not keep trying.'
    }`,
  };
};
