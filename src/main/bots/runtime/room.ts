import { modelContextWindow } from '@halvek/shared/domain/modelCatalog';
import type { ChosenCli } from './chooseCli.ts';

/** In tokens. */
const USUAL_WINDOW = 200_000;
/** Linux takes no argument of more than 128 KB, and Cursor's holds the standing instructions too. */
const ROOM_IN_ARGUMENT = 30_000;

/** How many characters the text of a turn may have, with all that is told again of the conversation: in any language. */
export const roomFor = ({ model, adapter }: ChosenCli): number =>
  adapter === 'grok' || adapter === 'cursor'
    ? ROOM_IN_ARGUMENT
    : Math.min(modelContextWindow(model) ?? USUAL_WINDOW, USUAL_WINDOW) / 2;
