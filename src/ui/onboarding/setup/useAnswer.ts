import type { SettingsPatch } from '@halvek/shared/ipc/settings';
import { useRef, useState } from 'react';
import { saveSettings } from '../../store/settings.ts';

/** Stores the answer to a question of the first run, once. What comes next follows from the stored settings. */
export const useAnswer = () => {
  const [state, setState] = useState<'open' | 'saving' | 'failed'>('open');
  const busy = useRef(false); // known at once: a second press may come before the buttons are drawn as disabled
  const answer = async (patch: SettingsPatch): Promise<boolean> => {
    if (busy.current) return false;
    busy.current = true;
    setState('saving');
    const saved = await saveSettings(patch).then(
      () => true,
      () => false,
    );
    setState(saved ? 'open' : 'failed');
    busy.current = false;
    return saved;
  };
  return { answer, saving: state === 'saving', failed: state === 'failed' };
};
