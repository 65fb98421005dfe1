import { EventEmitter } from 'node:events';
import type { Window } from '../../runtime/window.ts';

/**
 * The main window, which opens while the services are made, and anew after a crash of the browser. Its events are those
 * of whichever window it is now.
 */
export class MainWindow extends EventEmitter<{ loaded: []; returned: []; crashed: []; closed: [] }> {
  /** Stays here after it was closed. */
  last: Window | null = null;

  /** null while there is none. */
  readonly get = (): Window | null => (this.last?.closed === false ? this.last : null);
}
