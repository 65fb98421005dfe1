import { runTool } from './tool.ts';
import { MAX_ARCHIVE_BYTES } from './zip.ts';

/** By `curl`, which knows the person's proxy and certificates. */
export const downloadArchive = (link: string, file: string): Promise<void> =>
  runTool(
    'curl',
    ['-fsSL', '--globoff', '--proto', '=https,http', '--max-filesize', `${MAX_ARCHIVE_BYTES}`, '-o', file, link],
    { timeoutMs: 120_000 },
  );
