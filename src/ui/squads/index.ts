// The screen itself is loaded on demand: see screens.ts.
export { DEFAULT_MISSION_CAP, squadHasQa } from './missionChoices.ts';
