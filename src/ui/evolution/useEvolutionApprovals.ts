import { useEffect, useState } from 'react';

const QUIET_MS = 1000;
const DECISIVE = ['candidate', 'version', 'lineage'];

/** How many agent versions await approval. */
export const useEvolutionApprovals = (): number => {
  const [count, setCount] = useState(0);
  useEffect(() => {
    let isMounted = true;
    const read = async () => {
      const overview = await evu.evolution.overview().catch(() => null); // the screen says what is wrong
      if (isMounted) setCount(overview?.stats.awaitingApproval ?? 0);
    };
    // Not at once: the first answer reads all executions, which would vie with the first screen.
    let timer = setTimeout(read, QUIET_MS);
    const stop = evu.evolution.onChanged(({ kind, kinds = [kind] }) => {
      if (!kinds.some((one) => DECISIVE.includes(one))) return;
      clearTimeout(timer);
      timer = setTimeout(read, QUIET_MS);
    });
    return () => {
      isMounted = false;
      clearTimeout(timer);
      stop();
    };
  }, []);
  return count;
};
