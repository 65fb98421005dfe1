import { BUSY_MISSION } from '@halvek/shared/domain/mission';
import { applyControl } from '../../companion/studio/control.ts';
import type { MissionChatService } from '../../missionChat/chat.ts';
import { MissionAttachmentRegistry } from '../../missionChat/uploads.ts';
import { stripAnsi } from '../../panes/detect.ts';
import { showsAll } from '../../panes/lastAnswer.ts';
import { ScreenReader } from '../../panes/screenReader.ts';
import type { AppState } from '../../state/index.ts';
import { RemoteError } from '../remoteError.ts';
import { REMOTE_LIMITS } from '../wire/limits.ts';
import type { Method, Params, Result } from '../wire/methods.ts';
import type { RemotePeerSession } from './session.ts';
import { pageMessages, toMissionSummary, toRemoteBoard, toRemoteMessage, toRemoteSnapshot } from './views.ts';

/** The app, as far as a phone reaches it. */
export interface PhoneServices {
  state: Pick<AppState, 'attachments' | 'durably' | 'get' | 'getSettings' | 'missions' | 'panes' | 'uiLocale'>;
  chat: MissionChatService;
  /** Without it, no voice note becomes a message. */
  transcribe?: ((base64: string, mime: string) => Promise<{ text: string }>) | undefined;
}

export type MethodHandlers = {
  [M in Exclude<Method, 'hello'>]: (params: Params<M>, phone: RemotePeerSession) => Result<M> | Promise<Result<M>>;
};

const MAX_ATTACHMENT_IDS_PER_PEER = 100;

/** Letters and digits are themselves. */
const PANE_KEY_SEQUENCES: Partial<Record<Params<'pane.keys'>['key'], string>> = {
  enter: '\r',
  esc: '\x1b',
  tab: '\t',
  up: '\x1b[A',
  down: '\x1b[B',
  'ctrl-c': '\x03',
};

const notFound = (kind: string, id: string) => new RemoteError('NOT_FOUND', `${kind} "${id}" not found.`);

export const methodHandlers = ({ state, chat, transcribe }: PhoneServices): MethodHandlers => {
  const attachments = new MissionAttachmentRegistry((...file) => state.attachments.saveData(...file));

  const requireMission = (missionId: string) => {
    const mission = state.missions.findMission(missionId);
    if (!mission || mission.archived) throw notFound('Mission', missionId);
    return mission;
  };
  const requireOpenPane = (paneId: string) => {
    if (state.panes.findPane(paneId)?.closedAt !== null) throw notFound('Pane', paneId);
  };
  const wordsOf = async (audio: Buffer, mime: string) => {
    const heard = await transcribe?.(audio.toString('base64'), mime).catch((error: Error) => {
      throw new RemoteError('TRANSCRIPTION_FAILED', error.message || 'Transcription failed.');
    });
    if (heard?.text.trim()) return heard.text.trim();
    throw new RemoteError(
      'TRANSCRIPTION_FAILED',
      heard ? 'No speech recognised in the audio.' : 'Transcription failed.',
    );
  };

  return {
    snapshot: () => toRemoteSnapshot(state.get()),

    'mission.get': ({ missionId }) => {
      const tasks = state.get().tasks.filter((task) => task.missionId === missionId);
      return {
        mission: toMissionSummary(requireMission(missionId), tasks),
        board: toRemoteBoard(state.get(), missionId),
      };
    },
    'mission.messages': ({ missionId, since, before = Infinity, limit }) => {
      requireMission(missionId);
      const entries = chat.list(missionId, since ?? -1, Infinity).filter(({ at }) => at < before);
      return pageMessages(entries.map(toRemoteMessage), since === undefined ? 'newest' : 'oldest', limit);
    },
    'mission.send': async ({ missionId, text = '', attachmentIds = [] }, phone) => {
      requireMission(missionId);
      const foreign = attachmentIds.find((id) => phone.attachmentIds.get(id) !== missionId);
      if (foreign) throw notFound('Attachment', foreign);
      const files = attachments.resolve(attachmentIds).map(({ attachment }) => attachment);
      return { messageId: (await chat.sendUserMessage(missionId, text, files)).id };
    },
    'mission.control': async ({ missionId, action }) => ({
      status: (await applyControl(state, requireMission(missionId), action)).status,
    }),

    'upload.begin': (file, phone) => ({ uploadId: phone.uploads.begin(file) }),
    'upload.chunk': (chunk, phone) => {
      phone.uploads.chunk(chunk);
      return {};
    },
    'upload.commit': async ({ missionId, uploadId }, { uploads, attachmentIds }) => {
      requireMission(missionId);
      const { name, mime, bytes } = uploads.take(uploadId);
      const { id } = await attachments.save(missionId, name, bytes.toString('base64'), mime);
      attachmentIds.set(id, missionId);
      if (attachmentIds.size > MAX_ATTACHMENT_IDS_PER_PEER) attachmentIds.delete(attachmentIds.keys().next().value!);
      return { attachmentId: id };
    },
    'voice.send': async ({ missionId, uploadId }, phone) => {
      const { status } = requireMission(missionId);
      if (!BUSY_MISSION.includes(status) && !state.missions.goesOnByMessage(missionId)) {
        throw new RemoteError('CONFLICT', `Mission is ${status} — the maestro is not accepting messages right now.`);
      }
      const { bytes, mime } = phone.uploads.take(uploadId, 'audio');
      const text = await wordsOf(bytes, mime);
      if (!phone.isLive) throw new RemoteError('NOT_TRUSTED', 'Revoked meanwhile.');
      return { text, messageId: (await chat.sendUserMessage(missionId, text)).id };
    },

    'pane.scrollback': async ({ paneId, maxChars }) => {
      if (!state.panes.findPane(paneId)) throw notFound('Pane', paneId);
      const answer = await state.panes.lastAnswer(paneId);
      const screen = state.panes.screenText(paneId)?.replace(/\n{3,}/g, '\n\n');
      const output = screen ?? stripAnsi(state.panes.scrollback(paneId));
      const text = showsAll(output, answer) ? output : `${answer}\n\n${'─'.repeat(12)}\n\n${output}`;
      return { text: text.slice(-maxChars).toWellFormed() };
    },
    'pane.send': async ({ paneId, text, submit }) => {
      requireOpenPane(paneId);
      if (!submit) state.panes.writeToPane(paneId, text);
      else if (!(await state.missions.sendUserPaneMessage(paneId, text))) {
        throw new RemoteError('BUSY', 'The pane is not accepting input right now.');
      }
      return {};
    },
    'pane.keys': ({ paneId, key }) => {
      requireOpenPane(paneId);
      state.panes.writeToPane(paneId, PANE_KEY_SEQUENCES[key] ?? key);
      return {};
    },
    'pane.interrupt': async ({ paneId }) => {
      requireOpenPane(paneId);
      await state.panes.interruptPane(paneId);
      return {};
    },
    'pane.subscribe': ({ paneId }, { subscriptions }) => {
      requireOpenPane(paneId);
      if (subscriptions.has(paneId)) return {};
      const max = REMOTE_LIMITS.paneMaxSubscriptionsPerDevice;
      if (subscriptions.size >= max) throw new RemoteError('BUSY', `At most ${max} pane subscriptions per device.`);
      subscriptions.set(paneId, { buffer: '', reader: new ScreenReader(state.panes.screenText(paneId) ?? '') });
      return {};
    },
    'pane.unsubscribe': ({ paneId }, phone) => {
      phone.unsubscribe(paneId);
      return {};
    },
  };
};
