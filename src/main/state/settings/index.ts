import type { StateContext } from '../core/context.ts';

/** The user's settings: defaults, repair of stored ones, patches. */
export interface SettingsState {}

export const createSettingsState = (_ctx: StateContext): SettingsState => ({});
