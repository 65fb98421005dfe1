export { subscribeWebSessions } from './subscribe.ts';
