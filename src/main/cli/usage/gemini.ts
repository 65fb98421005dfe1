import { commandExists } from '../../common/program.ts';
import { unavailable, type UsageReader } from './reading.ts';

export const readGeminiSubscriptionUsage: UsageReader = async (now) =>
  (await commandExists('gemini'))
    ? unavailable('gemini', now, 'unsupported', 'The Gemini CLI has no public API for subscription usage limits.')
    : unavailable('gemini', now, 'not_installed', 'The Gemini CLI (`gemini`) was not found on PATH.');
