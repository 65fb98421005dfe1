import { z } from 'zod';
import { BoardAttachment, BoardCard } from '../../domain/board.ts';
import { text } from '../../schema.ts';
import { channel } from '../channel.ts';

const QuestionInput = z.object({ cardId: z.string(), questionId: z.string() });

export const boardChannels = {
  'board:attachment:read': channel(
    z.object({ cardId: z.string(), attachmentId: z.string() }), // or the id of a mission, for evidence of no card
    z.object({ dataUrl: z.string(), mimeType: z.string(), title: z.string() }),
  ),
  'board:card:answer': channel(
    QuestionInput.extend({ text: z.string().nullable(), attachmentIds: z.array(z.string()) }),
    BoardCard,
  ),
  'board:card:skipQuestion': channel(QuestionInput, BoardCard),
  'board:card:attachFile': channel(
    z.object({ cardId: z.string(), sourcePath: text(1, 4096), title: text(300).optional() }),
    BoardAttachment,
  ),
};
