/** What the renderers of the CLIs that run one process for each turn share. */
import type { RenderedOutput } from '../contract.ts';
import { type JsonObject, shownOf } from '../../common/jsonFields.ts';
import { say } from '../texts.ts';
import { showing } from './lineRenderer.ts';
import { NEWLINE, paint } from './palette.ts';
import { proseText } from './text.ts';

/** Prose that comes in pieces, to be shown in one. */
export class Prose {
  #pending = '';

  add(text: string): void {
    this.#pending += text;
  }

  /** Shows the prose, and `next` behind it. */
  flush(next = ''): RenderedOutput {
    const text = this.#pending.trimEnd();
    this.#pending = '';
    return text ? { text: proseText(text) + next, usage: null, say: [text.trim()] } : showing(next);
  }
}

export const sessionStart = (cli: string, { model, session_id: session }: JsonObject): string => {
  const details = `· ${shownOf(model)} · session ${shownOf(session)}`;
  return `${paint('amber', say('started', { cli }))} ${paint('dim', details)}${NEWLINE}${NEWLINE}`;
};

export const turnEnd = (failed: boolean, details: string): string => {
  const how = failed ? paint('red', say('turnFailed')) : paint('amber', say('turnDone'));
  return `${NEWLINE}${how}${paint('dim', details)}${NEWLINE}`;
};
