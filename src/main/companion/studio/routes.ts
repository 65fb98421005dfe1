import { stat } from 'node:fs/promises';
import { MAX_ATTACHMENT_BASE64_LENGTH } from '@halvek/shared/domain/attachment';
import { SaasBridgeError } from '../../common/saasBridgeError.ts';
import type { MissionChatService } from '../../missionChat/chat.ts';
import { MissionAttachmentRegistry } from '../../missionChat/uploads.ts';
import type { AppState } from '../../state/index.ts';
import { sendRejected } from '../coreRoutes.ts';
import {
  badRequest,
  type BridgeRoute,
  clampQuery,
  notFound,
  requireRecord,
  routeTable,
  sendAttachment,
} from '../http.ts';
import { ControlBody, MessageBody, MissionBody, readBody, UploadBody, WorkspaceBody } from './bodies.ts';
import { studioCatalog, workspaceView } from './catalog.ts';
import { applyControl } from './control.ts';
import { composeInspectorPrompt, InspectorIntent } from './inspector.ts';
import { startRequestedMission } from './missionRequest.ts';

const MAX_ATTACHMENT_BODY_BYTES = MAX_ATTACHMENT_BASE64_LENGTH + 4096;

/** What a companion or a plug-in does: open a project, start a mission, talk to its maestro and steer it. */
export const studioRoutes = (
  state: Pick<AppState, 'attachments' | 'get' | 'missions' | 'models' | 'panes' | 'squads' | 'uiLocale' | 'workspaces'>,
  chat: MissionChatService,
): BridgeRoute => {
  const uploads = new MissionAttachmentRegistry((...file) => state.attachments.saveData(...file));

  return routeTable({
    'POST /api/attachments': async ({ request }) => {
      const body = await readBody(request, UploadBody, MAX_ATTACHMENT_BODY_BYTES);
      const { id, attachment } = await uploads.save(body.missionId, body.name, body.data, body.mime);
      return { attachment: { id, name: attachment.name, mime: attachment.mime, size: attachment.size } };
    },
    'GET /api/attachments/:id': ({ response }, id) =>
      sendAttachment(response, { ...uploads.resolve([id])[0]!.attachment, id }),

    'POST /api/workspaces': async ({ request }) => {
      const { path, name } = await readBody(request, WorkspaceBody);
      const stats = await stat(path).catch(() => null);
      if (!stats) throw notFound(`"${path}" does not exist.`);
      if (!stats.isDirectory()) throw badRequest(`"${path}" is not a directory.`);
      const workspaceId = state.workspaces.openWorkspace(path).activeWorkspaceId!;
      if (name?.trim()) state.workspaces.renameWorkspace(workspaceId, name.trim());
      return { workspace: workspaceView(state.workspaces.requireWorkspace(workspaceId)) };
    },
    'GET /api/catalog': () => studioCatalog(state),

    'POST /api/missions': async ({ request }) => ({
      mission: await startRequestedMission(state, uploads, await readBody(request, MissionBody)),
    }),
    'GET /api/missions/:id/messages': ({ query }, id) => {
      const since = clampQuery(query.get('since'), 0, 0, Number.MAX_SAFE_INTEGER);
      return { messages: chat.list(id, since, clampQuery(query.get('limit'), 200, 1, 500)) };
    },
    'POST /api/missions/:id/messages': async ({ request }, id) => {
      const { text, attachmentIds } = await readBody(request, MessageBody);
      const attachments = uploads.resolve(attachmentIds).map(({ attachment }) => attachment);
      return { message: await chat.sendUserMessage(id, text, attachments) };
    },
    'POST /api/missions/:id/control': async ({ request }, id) => {
      const { action } = await readBody(request, ControlBody);
      return { mission: await applyControl(state, requireRecord('Mission', state.get().missions, id), action) };
    },

    'POST /api/panes/:id/inspector': async ({ request }, id) => {
      const { adapter } = requireRecord('Pane', state.get().panes, id);
      const prompt = composeInspectorPrompt(await readBody(request, InspectorIntent), state.uiLocale());
      if (adapter === 'shell') {
        const message = `Pane "${id}" is a shell, which would run the page's text as commands — choose an agent's pane.`;
        throw new SaasBridgeError(409, 'SEND_REJECTED', message);
      }
      if ((await state.panes.sendToPane(id, prompt)) !== 'taken') throw sendRejected(id);
      return {};
    },
  });
};
