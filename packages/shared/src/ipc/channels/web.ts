import { z } from 'zod';
import {
  WebAccount,
  WebAccountCreateInput,
  WebAccountGrant,
  WebAccountUpdateInput,
  WebApprovalDecision,
  WebGrantMode,
} from '../../domain/web/account.ts';
import { WebSessionGuards } from '../../domain/web/guards.ts';
import { WebLoginRequest, WebLoginStatus } from '../../domain/web/login.ts';
import { WebSessionProbe } from '../../domain/web/page.ts';
import { count } from '../../schema.ts';
import { channel } from '../channel.ts';

const AccountIdInput = z.object({ accountId: z.string() });
const RequestIdInput = z.object({ requestId: z.string() });
const GrantInput = z.object({ botId: z.string(), accountId: z.string() });

/** No password, token or cookie crosses here in either direction: they stay in the browser's profile. */
export const webChannels = {
  'web:accounts': channel(
    z.void(),
    z.object({
      accounts: z.array(WebAccount),
      grants: z.array(WebAccountGrant),
      guards: WebSessionGuards,
      ready: z.boolean().default(true), // whether a browser for signing in can open at all
    }),
  ),
  'web:accountCreate': channel(WebAccountCreateInput, z.object({ account: WebAccount })),
  'web:accountUpdate': channel(
    AccountIdInput.extend({ patch: WebAccountUpdateInput }),
    z.object({ account: WebAccount }),
  ),
  'web:accountDelete': channel(
    AccountIdInput,
    z.object({
      accountId: z.string(),
      wiped: z.boolean(), // false: the session may still be on disk
      grants: count(),
      loginRequests: count(),
      panesClosed: count(),
    }),
  ),
  'web:accountOpen': channel(
    AccountIdInput.extend({ workspaceId: z.string(), requestId: z.string().optional() }),
    z.object({ paneId: z.string(), request: WebLoginRequest.nullable() }),
  ),
  'web:accountCheck': channel(AccountIdInput, z.object({ account: WebAccount, probe: WebSessionProbe })),
  'web:loginRequests': channel(
    z.object({ botId: z.string().optional(), status: WebLoginStatus.optional() }),
    z.object({ requests: z.array(WebLoginRequest) }),
  ),
  'web:loginConfirm': channel(RequestIdInput, z.object({ request: WebLoginRequest, account: WebAccount })),
  'web:loginCancel': channel(RequestIdInput, z.object({ request: WebLoginRequest })),
  'web:approve': channel(
    GrantInput.extend({ decision: WebApprovalDecision }),
    z.object({ grant: WebAccountGrant.nullable() }),
  ),
  'web:grantSet': channel(GrantInput.extend({ mode: WebGrantMode }), z.object({ grant: WebAccountGrant })),
  'web:grantRevoke': channel(GrantInput, z.object({ revoked: z.boolean() })),
};
