export { subscribeWebSessions } from './store.ts';
