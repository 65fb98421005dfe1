export { MissionBoard } from './panel/MissionBoard.tsx';
export { MissionSidebar } from './sidebar/MissionSidebar.tsx';
