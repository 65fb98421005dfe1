import type { PaneService } from '../../panes/contract.ts';
import { PaneError } from '../../state/core/errors.ts';

/** Stands for the engine of browser panes until there is one: it holds none. */
export class AbsentBrowserPanes implements PaneService {
  async create(): Promise<void> {
    throw new PaneError('NO_BROWSER', 'The browser pane service is not available.');
  }
  async send() {
    return false;
  }
  write() {}
  async interrupt() {
    return false;
  }
  async close() {}
  async closeAll() {}
  scrollback() {
    return '';
  }
  panePids() {
    return [];
  }
}
