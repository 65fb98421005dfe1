import type { Spot } from './foreignFrames.ts';

/**
 * Where what lies at a spot is later: many a page shows or hides a line above a button as soon as it is pressed, and the
 * mouse would be let go beside it. That clicks nothing, and a person would see it.
 */
export const follow = async (spot: Spot): Promise<() => Promise<Spot>> => {
  const { session, x, y } = spot;
  const { cssLayoutViewport: scrolled } = await session.send('Page.getLayoutMetrics');
  const place = { x: Math.round(x + scrolled.pageX), y: Math.round(y + scrolled.pageY) };
  const { backendNodeId } = await session.send('DOM.getNodeForLocation', place);
  const corner = async () => (await session.send('DOM.getBoxModel', { backendNodeId })).model.border;
  const [left, top] = await corner();
  return async () => {
    const [nowLeft, nowTop] = await corner();
    return { session, x: x + nowLeft! - left!, y: y + nowTop! - top! };
  };
};
