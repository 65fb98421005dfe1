import { z } from 'zod';
import { InstalledSkill } from '../../domain/installedSkill.ts';
import { text } from '../../schema.ts';
import { channel } from '../channel.ts';

/** The bound only keeps absurd texts out; the skill store guards its folders itself. */
const skillId = text(200);
const Installed = z.object({
  installed: z.array(InstalledSkill),
  replaced: z.array(z.string()), // the ids of those among them that took the place of an older one
  left: z.array(InstalledSkill.pick({ id: true, name: true })), // what stays under the id of a new one
  skipped: z.array(z.string()), // with the reasons
});
/** Just these of the source, in the place of what was left. */
const replace = z.array(skillId).optional();

export const skillChannels = {
  'skill:list': channel(z.void(), z.array(InstalledSkill)),
  'skill:view': channel(
    z.object({ skillId, file: text(400).optional() }),
    z.object({ content: z.string().nullable() }),
  ),
  'skill:installLink': channel(z.object({ link: text(2000), replace }), Installed),
  'skill:installUpload': channel(
    z.object({ from: z.enum(['folder', 'zip']).optional(), replace }),
    Installed.extend({ canceled: z.boolean() }),
  ),
  'skill:remove': channel(z.object({ skillId }), z.object({ removed: z.boolean() })),
};
