/** Files that the person saves from a web page. */
import { z } from 'zod';

export const PageDownload = z.object({
  id: z.string(),
  name: z.string(),
  state: z.enum([
    'running',
    'saved',
    'unopened', // saved, but no program took it, or it is gone
    'canceled',
    'failed',
    'refused', // nobody has pressed anything for it, or an agent has
  ]),
  received: z.number(), // in bytes
  total: z.number(), // 0 while it is not known
  folder: z.string(), // where it lies, once it is saved
  opens: z.boolean(), // it is nothing that the system would run
});
export type PageDownload = z.infer<typeof PageDownload>;

export const PageDownloadAction = z.enum(['open', 'folder', 'cancel', 'dismiss']);
export type PageDownloadAction = z.infer<typeof PageDownloadAction>;

/** Read, seen or heard. All else may be a program, whatever the page calls it. */
const DOCUMENT =
  /\.(pdf|txt|csv|tsv|md|json|xml|png|jpe?g|gif|webp|avif|bmp|tiff?|mp[34]|m4a|ogg|wav|flac|webm|mov|docx?|xlsx?|pptx?|od[tsp]|rtf|epub|ics|vcf|zip)$/i;
export const isDocumentFile = (name: string): boolean => DOCUMENT.test(name);
