export { MissionBoard } from './panel/MissionBoard.tsx';
export { shouldShowMissionsIntro, useMissionsIntroDue } from './sidebar/intro.ts';
export { MissionSidebar } from './sidebar/MissionSidebar.tsx';
