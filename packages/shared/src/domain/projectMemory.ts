import { z } from 'zod';

export const ProjectMemorySection = z.object({
  name: z.string(),
  items: z.array(z.string()), // recent ones, pruned by themselves
  archived: z.array(z.string()), // kept until somebody forgets them
});
export type ProjectMemorySection = z.infer<typeof ProjectMemorySection>;

/** The project memory file, read. */
export const ProjectMemoryTree = z.object({
  updatedAt: z.string().nullable(),
  sections: z.array(ProjectMemorySection),
  raw: z.string(),
});
export type ProjectMemoryTree = z.infer<typeof ProjectMemoryTree>;

/** A commit that changed the project memory file. */
export const ProjectMemoryCommit = z.object({
  hash: z.string(),
  date: z.string(), // ISO 8601
  message: z.string(), // its first line
  sectionsCount: z.number(),
  itemsCount: z.number(),
});
export type ProjectMemoryCommit = z.infer<typeof ProjectMemoryCommit>;
