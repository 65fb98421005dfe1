import { backendForModel, type MaestroBackend } from '@halvek/shared/domain/maestroBackend';

interface PoolInput {
  /** The models that the mission may use; empty: all. */
  pool: readonly string[];
  backend: MaestroBackend;
  model: string | null;
  /** The wanted models, the most wanted first. */
  preferred: readonly (string | null | undefined)[];
  /** Whether the backend's CLI can run. */
  usable: (backend: MaestroBackend) => boolean;
  /** The backend must stay. */
  locked: boolean;
}

/** The maestro's backend and model within the mission's model pool. */
export const pickMaestroInPool = (input: PoolInput): { backend: MaestroBackend; model: string | null } => {
  const { pool, backend, model, preferred, usable, locked } = input;
  const unchanged = { backend, model };
  if (pool.length === 0 || backend === 'mock' || (model !== null && pool.includes(model))) return unchanged;

  const wanted = preferred.filter((id): id is string => Boolean(id) && pool.includes(id!));
  const candidates = [...new Set([...wanted, ...pool])].flatMap((id) => {
    const own = backendForModel(id);
    return own && (!locked || own === backend) ? [{ backend: own, model: id }] : [];
  });
  return (
    candidates.find((choice) => wanted.includes(choice.model) && usable(choice.backend)) ??
    candidates.find((choice) => choice.backend === backend) ??
    candidates.find((choice) => usable(choice.backend)) ??
    candidates[0] ??
    unchanged
  );
};
