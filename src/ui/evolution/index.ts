export { useEvolutionApprovals } from './useEvolutionApprovals.ts';
