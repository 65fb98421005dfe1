import { commandExists } from '../../common/program.ts';
import { unavailable, type UsageReader } from './reading.ts';
import { say } from './texts.ts';

export const readGeminiSubscriptionUsage: UsageReader = async (now) =>
  (await commandExists('gemini'))
    ? unavailable('gemini', now, 'unsupported', say('noPublicUsage'))
    : unavailable('gemini', now, 'not_installed', say('notFound', { name: 'Gemini', command: 'gemini' }));
