import type { Window } from './window.ts';

/** What the page's own title bar does. There is no answer to these. */
export const windowControls: Record<string, (window: Window) => Promise<void>> = {
  'window:minimize': (window) => window.minimize(),
  'window:toggleMaximize': (window) => window.toggleMaximize(),
  'window:close': (window) => window.close(),
};
