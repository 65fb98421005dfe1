/** The rows live in the app's store. Here is the rest of what the web accounts show, and how pushes change both. */
import type { WebAccount } from '@halvek/shared/domain/web/account';
import type { WebSessionEvent } from '@halvek/shared/domain/web/event';
import { defaultWebSessionGuards, type WebSessionGuards } from '@halvek/shared/domain/web/guards';
import { isWebLoginTerminal, type WebLoginRequest } from '@halvek/shared/domain/web/login';
import type { WebSessionProbe } from '@halvek/shared/domain/web/page';
import { webRefusalLeaf } from '@halvek/shared/domain/web/refusal';
import { create } from 'zustand';
import { announce } from '../bots/index.ts';
import { upsert, useApp } from '../store/app.ts';
import { currentText } from '../texts.ts';

type ByAccount<T> = Readonly<Record<string, T | undefined>>;

export const useWebSessions = create(() => ({
  guards: null as WebSessionGuards | null,
  availability: 'ok' as 'ok' | 'unavailable' | 'disabled',
  /** What a check found, until the person has judged it. */
  probes: {} as ByAccount<WebSessionProbe>,
  checking: {} as ByAccount<boolean>,
  /** Whose window the person has opened to sign in. Only they know whether they are in by now. */
  opened: {} as ByAccount<boolean>,
  notice: null as { tone: 'ok' | 'warn'; text: string } | null,
  query: '',
}));

export const setProbe = (accountId: string, probe?: WebSessionProbe): void =>
  useWebSessions.setState(({ probes }) => ({ probes: { ...probes, [accountId]: probe } }));

export const failureText = (code: string): string => {
  const { maxAccounts } = useWebSessions.getState().guards ?? defaultWebSessionGuards();
  return currentText()(`webSessions.error.${webRefusalLeaf(code)}`, { count: maxAccounts });
};

export const upsertAccount = (account: WebAccount): void => {
  const { webAccounts, patch } = useApp.getState();
  patch({ webAccounts: upsert(webAccounts, account) });
};

/** A late echo never opens a settled request again. */
export const upsertLoginRequest = (request: WebLoginRequest): void => {
  const { webLoginRequests, patch } = useApp.getState();
  const stored = webLoginRequests.find(({ id }) => id === request.id);
  if (stored && isWebLoginTerminal(stored.status) && !isWebLoginTerminal(request.status)) return;
  patch({ webLoginRequests: upsert(webLoginRequests, request) });
};

export const dropAccount = (accountId: string): void => {
  const { webAccounts, webAccountGrants, webLoginRequests, patch } = useApp.getState();
  patch({
    webAccounts: webAccounts.filter(({ id }) => id !== accountId),
    webAccountGrants: webAccountGrants.filter((grant) => grant.accountId !== accountId),
    webLoginRequests: webLoginRequests.filter((request) => request.accountId !== accountId),
  });
  setProbe(accountId);
};

const applyWebEvent = (event: WebSessionEvent): void => {
  const { bots, webAccounts } = useApp.getState();
  if ('request' in event) upsertLoginRequest(event.request);
  if (event.type === 'login.requested') {
    const { botId, accountId, kind } = event.request;
    const name = bots.find(({ id }) => id === botId)?.name ?? '';
    const label = webAccounts.find(({ id }) => id === accountId)?.label ?? '';
    announce(
      currentText()(kind === 'approval' ? 'webSessions.approval.title' : 'webSessions.login.cardTitle', {
        name,
        label,
      }),
    );
  }
  if (event.type === 'account.checked') {
    const account = webAccounts.find(({ id }) => id === event.accountId);
    if (account) upsertAccount({ ...account, status: event.status, durability: event.durability ?? 'unknown' });
  }
  if (event.type === 'account.revoked') dropAccount(event.accountId);
  if (event.type === 'error') useWebSessions.setState({ notice: { tone: 'warn', text: failureText(event.code) } });
};

/** Keeps accounts and login requests current on every screen; returns what ends it. */
export const subscribeWebSessions = (): (() => void) => evu.webSessions.onEvent(applyWebEvent);
