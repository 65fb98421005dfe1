import type { StateContext } from '../core/context.ts';

/** Records of installed plug-ins and the events that they hear. */
export interface PluginHost {}

export const createPluginHost = (_ctx: StateContext): PluginHost => ({});
