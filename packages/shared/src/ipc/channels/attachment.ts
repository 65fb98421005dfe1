import { z } from 'zod';
import { Attachment } from '../../domain/attachment.ts';
import { channel } from '../channel.ts';
import { AttachmentPickInput, AttachmentSaveDataInput } from '../records.ts';

export const attachmentChannels = {
  'attachment:pick': channel(AttachmentPickInput, z.object({ files: z.array(Attachment) })),
  'attachment:saveData': channel(AttachmentSaveDataInput, Attachment),
};
