import { modelContextWindow } from '@halvek/shared/domain/modelCatalog';
import type { ChosenCli } from './chooseCli.ts';

/** In tokens. What a larger one could hold would be paid for with each message. */
const USUAL_WINDOW = 200_000;
/** Half of the window, at three bytes a token: no language needs fewer. */
const BYTES_PER_TOKEN = 1.5;
/** Linux takes no argument of more than 128 KB, and Cursor's holds the standing instructions too. */
const ROOM_IN_ARGUMENT = 90_000;

/** How many bytes the text of a turn may have, with all that is told again of the conversation. */
export const roomFor = ({ model, adapter }: ChosenCli): number =>
  adapter === 'grok' || adapter === 'cursor'
    ? ROOM_IN_ARGUMENT
    : Math.min(modelContextWindow(model) ?? USUAL_WINDOW, USUAL_WINDOW) * BYTES_PER_TOKEN;
