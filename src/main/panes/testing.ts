/** For tests. */
import type { PaneService } from './contract.ts';

/** For a `PaneRouter`: all panes run on this engine. */
export const oneEngine = (engine: PaneService) => ({
  terminal: engine,
  mock: engine,
  maestro: engine,
  browser: engine,
});
