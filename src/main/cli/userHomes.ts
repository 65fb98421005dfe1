/** Where each agent CLI keeps the user's settings, login and sessions. `env` is what it will be started with. */
import { homedir } from 'node:os';
import { join } from 'node:path';

export const claudeHome = (): string => join(homedir(), '.claude');

export const codexHome = (env = process.env): string => env.CODEX_HOME || join(homedir(), '.codex');

/** The folder that holds `.gemini`. */
export const userGeminiHome = (env = process.env): string => env.GEMINI_CLI_HOME || homedir();

export const userGrokHome = (env = process.env): string => env.GROK_HOME?.trim() || join(homedir(), '.grok');
