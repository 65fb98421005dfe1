export { CockpitArea } from './CockpitArea.tsx';
export { shouldOfferSkillReview } from './skillReview/shouldOfferSkillReview.ts';
export { SkillReviewOffer } from './skillReview/SkillReviewOffer.tsx';
export { subscribeAllPaneEvents } from './terminal/paneEvents.ts';
export { TerminalLifecycle } from './terminal/TerminalLifecycle.tsx';
