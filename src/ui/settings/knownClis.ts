import { CliInfo } from '@halvek/shared/domain/cliInfo';
import { useEffect, useState } from 'react';
import { useApp } from '../store/app.ts';

const KEY = 'evu.knownClis';

const remembered = (): CliInfo[] => {
  try {
    return CliInfo.array().parse(JSON.parse(localStorage.getItem(KEY) ?? '[]'));
  } catch {
    return [];
  }
};

/**
 * The agent programs of this machine; until they have been looked for, as they were found the last time. So the settings
 * have their full height from the start, and no control moves away under the pointer.
 */
export const useKnownClis = (): CliInfo[] => {
  const clis = useApp((state) => state.clis);
  const [before] = useState(remembered);
  useEffect(() => {
    if (clis.length > 0) localStorage.setItem(KEY, JSON.stringify(clis));
  }, [clis]);
  return clis.length > 0 ? clis : before;
};
