import { z } from 'zod';
import { epochMs } from '../schema.ts';

export const SkillSource = z.enum(['builtin', 'github', 'url', 'upload', 'taught']);
export type SkillSource = z.infer<typeof SkillSource>;

/** A skill of the skill store. */
export const InstalledSkill = z.object({
  id: z.string(),
  name: z.string(),
  description: z.string(),
  version: z.string().nullable(),
  tags: z.array(z.string()),
  source: SkillSource,
  origin: z.string().nullable(), // where to fetch it again; "teach:<web account>" for a taught one
  path: z.string(), // its folder, absolute
  hasScripts: z.boolean(), // ships executable files
  warnings: z.array(z.string()), // of the install's security scan
  installedAt: epochMs(), // 0: unknown
  taught: z.boolean().default(false), // recorded by demonstration; a bot replays it
});
export type InstalledSkill = z.infer<typeof InstalledSkill>;
