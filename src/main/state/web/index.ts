import type { StateContext } from '../core/context.ts';

/** Web accounts, login requests and who may use which account. */
export interface WebAccounts {}

export const createWebAccounts = (_ctx: StateContext): WebAccounts => ({});
