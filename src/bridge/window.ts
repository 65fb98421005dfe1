import type { Listener, Wire } from './wire.ts';

export const window = ({ post, on }: Wire) => ({
  minimize: () => post('window:minimize'),
  toggleMaximize: () => post('window:toggleMaximize'),
  close: () => post('window:close'),
  onState: (listener: Listener<'window:state'>) => on('window:state', listener),
  onClosing: (listener: Listener<'window:closing'>) => on('window:closing', listener),
  onReturned: (listener: Listener<'window:returned'>) => on('window:returned', listener),
});
