import { SaasBridgeError } from '../common/saasBridgeError.ts';
import type { AppState } from '../state/index.ts';
import type { AuditTrail } from './audit.ts';
import type { EventStream, Host } from './events.ts';
import { badRequest, type BridgeRoute, clampQuery, readJsonBody, requireRecord, routeTable } from './http.ts';
import { sanitizeSnapshot } from './sanitize.ts';

interface CoreOptions {
  state: Pick<AppState, 'get' | 'missions' | 'panes'>;
  version: string;
  events: EventStream;
  audit: AuditTrail;
  /** Further fields of every snapshot. */
  extraSnapshot: (host: Host) => object;
}

export const sendRejected = (paneId: string) =>
  new SaasBridgeError(409, 'SEND_REJECTED', `Pane "${paneId}" did not accept the prompt right now — retry shortly.`);

/** The state as it is and as it changes; missions and panes. */
export const coreRoutes = ({ state, version, events, audit, extraSnapshot }: CoreOptions): BridgeRoute => {
  const snapshot = (host: Host) => ({ ...sanitizeSnapshot(state.get()), ...extraSnapshot(host) });
  const requireMission = (id: string) => requireRecord('Mission', state.get().missions, id);
  const requirePane = (id: string) => requireRecord('Pane', state.get().panes, id);

  return routeTable({
    'GET /api/health': () => ({ version, app: 'evu', activeWorkspaceId: state.get().activeWorkspaceId }),
    'GET /api/snapshot': ({ request }) => snapshot(request.headers.host ?? null),
    'GET /api/events': (call) => events.open(call, snapshot),

    'GET /api/missions': () => ({ missions: state.get().missions, tasks: state.get().tasks }),
    'GET /api/missions/:id': (_call, id) => {
      const { tasks, boardColumns, boardCards } = state.get();
      const isOwn = ({ missionId }: { missionId: string }) => missionId === id;
      return {
        mission: requireMission(id),
        tasks: tasks.filter(isOwn),
        boardColumns: boardColumns.filter(isOwn),
        boardCards: boardCards.filter(isOwn),
      };
    },
    'GET /api/missions/:id/audit': ({ query, plugin }, id) => {
      const entries = audit.of(requireMission(id), clampQuery(query.get('limit'), 500, 1, 5000));
      return { entries: plugin === undefined ? entries : entries.filter(({ scope }) => scope !== 'global') };
    },

    'GET /api/panes': () => ({ panes: state.get().panes }),
    'GET /api/panes/:id/scrollback': (_call, id) => ({ text: state.panes.scrollback(requirePane(id).id) }),
    'POST /api/panes/:id/send': async ({ request }, id) => {
      requirePane(id);
      const { prompt } = await readJsonBody(request);
      if (typeof prompt !== 'string' || !prompt) throw badRequest('Body must be {"prompt": "<non-empty string>"}.');
      if (!(await state.missions.sendUserPaneMessage(id, prompt))) throw sendRejected(id);
      return { ok: true };
    },
  });
};
