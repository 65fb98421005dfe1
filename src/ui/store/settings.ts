/** How settings are saved: each control at once, and only what it changes. */
import type { SettingsPatch } from '@halvek/shared/ipc/settings';
import { useApp } from './app.ts';

export const saveSettings = async (patch: SettingsPatch): Promise<void> => {
  useApp.getState().setSettings(await evu.settings.set(patch));
};

/** For controls: after a refusal they show the stored value again. */
export const save = (patch: SettingsPatch): Promise<void> => saveSettings(patch).catch(() => {});

/**
 * For changes that send a whole record: each begins with what the one before has left in the store, so that two quick
 * ones don't undo each other.
 */
export const createSequence = () => {
  let last: Promise<unknown> = Promise.resolve();
  return <T>(change: () => T | Promise<T>): Promise<T> => {
    const result = last.then(change);
    last = result.catch(() => {});
    return result;
  };
};
