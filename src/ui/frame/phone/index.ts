export { subscribeRemote, useRemote } from './remote.ts';
export { SyncMobileModal } from './SyncMobileModal.tsx';
