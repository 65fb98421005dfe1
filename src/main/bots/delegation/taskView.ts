import type { BotDelegation } from '@halvek/shared/domain/bot/delegation';
import type { GeneratedImage } from '@halvek/shared/domain/image';
import { neutralize } from '../../common/untrustedText.ts';
import {
  howToReply,
  wrapActivity,
  wrapDelegationFailure,
  wrapDelegationResult,
  wrapQuestion,
} from '../prompts/peerWords.ts';
import { isOpen } from './guards.ts';

const IMAGES_NOTE =
  'The teammate made these images for this task. They are now in YOUR conversation under these imageIds: the person sees them under your reply, and you can attach one to a post with web_upload_image.';

/** An error's message is the peer's own words, and reaches a model only inside a fence. */
export const codeOnly = ({ error }: BotDelegation) => error && { error: { code: error.code } };

const peerWords = (row: BotDelegation, name: string) => {
  if (row.status === 'input_required') {
    return { question: wrapQuestion(row, name, row.clarifications.at(-1)?.question ?? ''), next: howToReply(row) };
  }
  if (row.result) return { answer: wrapDelegationResult(row, name, row.result) };
  return isOpen(row) ? null : { ...codeOnly(row), answer: wrapDelegationFailure(row, name) };
};

/** A task as its caller's model sees it. */
export const taskView = (row: BotDelegation, calleeName: string, images: readonly GeneratedImage[]) => {
  const { id: taskId, status, hopNumber, queuePosition, startedAt, finishedAt } = row;
  const words = peerWords(row, calleeName);
  // Beside an answer, how it came about would only cost tokens.
  const activity = !words && row.activity.length > 0 && { activity: wrapActivity(row, calleeName) };
  return {
    taskId,
    bot: { botId: row.toBotId, name: neutralize(calleeName, 200) },
    status,
    hopNumber,
    queuePosition,
    elapsedMs: startedAt === null ? 0 : (finishedAt ?? Date.now()) - startedAt,
    ...activity,
    ...words,
    ...((activity || words) && { untrusted: true }),
    ...(images.length > 0 && {
      images: images.map(({ id, mimeType, width, height }) => ({ imageId: id, mimeType, width, height })),
      imagesNote: IMAGES_NOTE,
    }),
  };
};
