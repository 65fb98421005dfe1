import { create } from 'zustand';

/** Why the dialog asks: there is no address, the app did not open, or the person wants to change the address. */
export type AppUrlPromptReason = 'missing' | 'error' | 'edit';

interface AppUrlPrompt {
  open: boolean;
  workspaceId: string | null;
  reason: AppUrlPromptReason;
  /** What went wrong, for the reason "error". */
  error: string | null;
  /** Open the app once its address is saved. */
  retryAfterSave: boolean;
  show: (workspaceId: string, reason: AppUrlPromptReason, options?: { error?: string; retry?: boolean }) => void;
  close: () => void;
}

export const useAppUrlPrompt = create<AppUrlPrompt>()((set) => ({
  open: false,
  workspaceId: null,
  reason: 'missing',
  error: null,
  retryAfterSave: false,
  show: (workspaceId, reason, { error = null, retry = false }: { error?: string | null; retry?: boolean } = {}) =>
    set({ open: true, workspaceId, reason, error, retryAfterSave: retry }),
  close: () => set({ open: false, error: null, retryAfterSave: false }),
}));
