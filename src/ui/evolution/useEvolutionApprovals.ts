/** How many agent versions await approval. */
export const useEvolutionApprovals = (): number => 0;
