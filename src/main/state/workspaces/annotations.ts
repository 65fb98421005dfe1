import type { BrowserAnnotation } from '@halvek/shared/domain/browserAnnotation';
import { cutText } from '@halvek/shared/values';
import { formatAnnotationsMessage } from '../../browser/comments/pins.ts';
import type { StateContext } from '../core/context.ts';
import { MaestroError, PaneError } from '../core/errors.ts';
import { say } from '../texts.ts';
import type { Workspaces } from './index.ts';

type Uses = 'inbox' | 'maestros' | 'missions' | 'observers' | 'panes' | 'requireBrowser';

const MAX_NAME_LENGTH = 48;

/** The name of a mission that is made of pins. */
const annotationsMissionName = ({ comment }: Pick<BrowserAnnotation, 'comment'>): string => {
  const words = comment.replace(/\s+/g, ' ').trim();
  const shown = words.length > MAX_NAME_LENGTH ? `${cutText(words, MAX_NAME_LENGTH - 1)}…` : words;
  return say('annotationsMission', { comment: shown });
};

export const createAnnotationSender = ({ state, store }: StateContext<Uses>): Workspaces['sendBrowserAnnotations'] => {
  const requireMaestro = (missionId: string) => {
    const exists = store.snapshot.missions.some(({ id }) => id === missionId);
    if (!exists) throw new PaneError('NOT_FOUND', 'That mission does not exist.');
    if (!state.maestros.liveMaestro(missionId)) throw noMaestro();
  };
  const noMaestro = () =>
    new MaestroError('MAESTRO_UNAVAILABLE', 'That mission has no live maestro to receive the annotations.');

  const startMission = async (workspaceId: string, brief: string, first: BrowserAnnotation) => {
    const mission = await state.missions.createMission({
      workspaceId,
      mode: 'free',
      squadId: null,
      brief,
      name: annotationsMissionName(first),
      maxUsd: null,
      attachments: [],
      e2e: false,
    });
    state.missions.missionChanged(mission);
    const { status, summary } = await state.missions.startMission(mission.id);
    if (status !== 'failed') return mission.id;
    // It stays, as any other: during the start, the person may have written to it, or closed the page with its comments.
    throw new MaestroError('MAESTRO_UNAVAILABLE', summary ?? 'The mission could not start.');
  };

  return async (paneId, { note = '', target }) => {
    const browser = state.requireBrowser();
    const pane = state.panes.findPane(paneId);
    if (!pane) throw new PaneError('NO_PANE', `pane ${paneId} does not exist`);
    const { comments } = browser.require(paneId);
    const { pins } = comments;
    const [first] = pins;
    if (!first) throw new PaneError('NO_ANNOTATIONS', 'There are no annotations to send.');
    if (target.kind === 'mission') requireMaestro(target.missionId);

    const jsonPath = await comments.writeJson(pins);
    const message = formatAnnotationsMessage(pins, { note, jsonPath });
    let missionId: string;
    if (target.kind === 'newMission') {
      missionId = await startMission(pane.workspaceId, message, first);
    } else {
      missionId = target.missionId;
      if (!state.inbox.tellMaestro(missionId, message, say('viaAnnotations'))) throw noMaestro();
      // As after any other message of the user's.
      state.missions.revokeCloseConfirmation(missionId);
      state.missions.rememberSaid(missionId, 'user', message);
      state.observers.maestroMessaged(missionId);
    }

    // Pins that were added meanwhile stay. The message points to the pictures of those that go.
    comments.clear({ keepFiles: true, ids: pins.map(({ id }) => id) });
    return { delivered: target.kind, missionId, count: pins.length };
  };
};
