import { vi } from 'vitest';

/** The app also looks into folders that are on nobody's PATH, and a contributor's own CLIs may lie there. */
vi.mock(import('../../src/main/shell/shellPath.ts'), async (importOriginal) => ({
  ...(await importOriginal()),
  addCommonBinDirs: () => {},
  commonBinDirs: () => [],
}));
