/** The recording and the taught skills, kept up to date, and what their refusals say. */
import { ipcCode, ipcMessage, type Subscribe, useQuery, useRevision } from '../../kit/index.ts';
import { currentText } from '../texts.ts';

const KNOWN_REFUSALS = new Map<string, 'busy' | 'unavailable' | 'notFound'>([
  ['bots/teach-busy', 'busy'],
  ['bots/unavailable', 'unavailable'],
  ['bots/not-found', 'notFound'],
]);

/** Fails with a sentence for the person. */
export const explained = <T>(call: Promise<T>): Promise<T> =>
  call.catch((cause: unknown) => {
    const kind = KNOWN_REFUSALS.get(ipcCode(cause));
    const own = kind ? '' : ipcMessage(cause);
    throw new Error(own || currentText()(`bots.teach.error.${kind ?? 'generic'}`), { cause });
  });

const pushesOf =
  (type: 'teach.updated' | 'taught.updated'): Subscribe =>
  (changed) =>
    evu.bots.onEvent((event) => event.type === type && changed());
const [recordingPushes, skillPushes] = [pushesOf('teach.updated'), pushesOf('taught.updated')];

const loadRecording = () =>
  evu.bots.teachRecording().then(
    (recording) => ({ isAvailable: true, recording }),
    (error: unknown) => {
      if (ipcCode(error) !== 'bots/unavailable') throw error;
      return { isAvailable: false, recording: null };
    },
  );

/** The one that is under way, or finished and neither saved nor discarded. */
export const useTeachRecording = () => useQuery('recording', loadRecording, useRevision(recordingPushes));
export const useTaughtSkills = () =>
  useQuery('skills', () => explained(evu.bots.taughtSkills()), useRevision(skillPushes));
