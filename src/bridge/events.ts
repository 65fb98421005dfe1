import type { Listener, Wire } from './wire.ts';

export const events = ({ on }: Wire) => ({
  onPaneEvent: (listener: Listener<'pane:event'>) => on('pane:event', listener),
  onMissionUpdate: (listener: Listener<'mission:update'>) => on('mission:update', listener),
  onTaskUpdate: (listener: Listener<'task:update'>) => on('task:update', listener),
  onStatePatch: (listener: Listener<'state:patch'>) => on('state:patch', listener),
  onUnsaved: (listener: Listener<'state:unsaved'>) => on('state:unsaved', listener),
  onMemoryPressure: (listener: Listener<'memory:pressure'>) => on('memory:pressure', listener),
  onVoiceAnnounce: (listener: Listener<'voice:announce'>) => on('voice:announce', listener),
});
