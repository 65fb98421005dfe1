/** What the person does with accounts and login requests. Each fails with a sentence in their language. */
import type {
  WebAccount,
  WebAccountCreateInput,
  WebAccountGrant,
  WebAccountUpdateInput,
} from '@halvek/shared/domain/web/account';
import { ipcCode } from '../kit/index.ts';
import { useApp } from '../store/app.ts';
import { forgetDraftsOf } from '../store/drafts.ts';
import { currentText } from '../texts.ts';
import { dropAccount, failureText, setProbe, upsertAccount, upsertLoginRequest, useWebSessions } from './store.ts';

const run = <T>(call: Promise<T>): Promise<T> =>
  call.catch((cause: unknown) => {
    const code = ipcCode(cause);
    if (code === 'web/unavailable') useWebSessions.setState({ availability: 'unavailable' });
    if (code === 'web/disabled') useWebSessions.setState({ availability: 'disabled' });
    throw new Error(failureText(code), { cause });
  });

export const loadAccounts = async (): Promise<void> => {
  const { accounts, grants, guards, ready } = await run(evu.webSessions.list());
  useWebSessions.setState({ guards, availability: !guards.enabled ? 'disabled' : ready ? 'ok' : 'unavailable' });
  const { patch } = useApp.getState();
  patch({ webAccounts: accounts, webAccountGrants: grants });
  await run(evu.webSessions.loginRequests()).then(
    ({ requests }) => patch({ webLoginRequests: requests }),
    () => {}, // those of the snapshot stay
  );
};

export const createAccount = async (input: WebAccountCreateInput): Promise<void> =>
  upsertAccount((await run(evu.webSessions.createAccount(input))).account);

export const updateAccount = async (accountId: string, patch: WebAccountUpdateInput): Promise<void> =>
  upsertAccount((await run(evu.webSessions.updateAccount(accountId, patch))).account);

export const removeAccount = async ({ id, label }: WebAccount): Promise<void> => {
  const { wiped } = await run(evu.webSessions.deleteAccount(id));
  dropAccount(id);
  forgetDraftsOf(id);
  const text = currentText()(wiped ? 'webSessions.remove.done' : 'webSessions.remove.partial', { label });
  useWebSessions.setState({ notice: { tone: wiped ? 'ok' : 'warn', text } });
};

export const checkAccount = async (accountId: string): Promise<void> => {
  const setChecking = (on: boolean) =>
    useWebSessions.setState(({ checking }) => ({ checking: { ...checking, [accountId]: on } }));
  setChecking(true);
  const { account, probe } = await run(evu.webSessions.checkAccount(accountId)).finally(() => setChecking(false));
  upsertAccount(account);
  setProbe(accountId, probe);
};

/** A window that is open already is brought to the front. */
export const openBrowser = async (accountId: string, requestId?: string): Promise<void> => {
  const workspaceId = useApp.getState().activeWorkspaceId;
  if (!workspaceId) throw new Error(failureText('web/no-window'));
  const { request } = await run(
    evu.webSessions.openAccount({ accountId, workspaceId, ...(requestId && { requestId }) }),
  );
  setProbe(accountId); // the person signs in now: it would ask them about the page from before
  // The card stays in sight, not the pane: it has the button that is needed next.
  if (request) upsertLoginRequest(request);
  else useWebSessions.setState(({ opened }) => ({ opened: { ...opened, [accountId]: true } }));
};

/** No code can tell whether a page is signed in: the person says so, of what a check has found or of the window. */
export const judgeCheck = async (accountId: string, signedIn: boolean): Promise<void> => {
  await updateAccount(accountId, { status: signedIn ? 'active' : 'expired' });
  useWebSessions.setState(({ opened }) => ({ opened: { ...opened, [accountId]: false } }));
  setProbe(accountId);
  if (!signedIn) await openBrowser(accountId);
};

const replaceGrant = ({ botId, accountId }: WebAccountGrant, grant: WebAccountGrant | null): void => {
  const { webAccountGrants, patch } = useApp.getState();
  const isOther = (one: WebAccountGrant) => one.botId !== botId || one.accountId !== accountId;
  patch({ webAccountGrants: webAccountGrants.flatMap((one) => (isOther(one) ? one : (grant ?? []))) });
};

export const allowBotAccess = async (denied: WebAccountGrant): Promise<void> =>
  replaceGrant(denied, (await run(evu.webSessions.approve(denied.botId, denied.accountId, 'always'))).grant);

export const revokeBotAccess = async (grant: WebAccountGrant): Promise<void> => {
  await run(evu.webSessions.revokeGrant(grant.botId, grant.accountId));
  replaceGrant(grant, null);
};

export const confirmLogin = async (requestId: string): Promise<void> => {
  const { request, account } = await run(evu.webSessions.confirmLogin(requestId));
  upsertLoginRequest(request);
  upsertAccount(account);
};

export const cancelLogin = async (requestId: string): Promise<void> =>
  upsertLoginRequest((await run(evu.webSessions.cancelLogin(requestId))).request);
