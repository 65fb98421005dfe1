import type { Pane } from '@halvek/shared/domain/pane';
import type { StateContext } from '../core/context.ts';

export const restorePanes = async (ctx: StateContext, admit: (pane: Pane) => Promise<boolean>): Promise<void> => {
  const { store } = ctx;
  ctx.panes.setWakeGate(admit);
  const bringBack = async (pane: Pane) => {
    try {
      await ctx.panes.restore(pane);
    } catch (error) {
      console.error(`[panes] ${pane.label} did not come back:`, error);
      pane.status = 'error';
    }
  };
  const { terminals = [], others = [] } = Object.groupBy(store.snapshot.panes, ({ engine }) =>
    engine === 'real' ? 'terminals' : 'others',
  );
  // All at once: the person sees them already, and what is typed into one that is not known yet would be lost.
  await Promise.all(terminals.map(bringBack));
  for (const pane of others) {
    if (store.snapshot.panes.includes(pane)) await bringBack(pane); // else closed while the ones before it came back
  }
  if (store.snapshot.panes.length) store.changed({ show: ['panes'], save: {} });
};
