import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { figmaServerNames, parseFigmaUrl } from '@halvek/shared/domain/integrations';
import type { PaneStatus } from '@halvek/shared/domain/pane';
import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import { figmaMcpServer } from '../../cli/integrationServers.ts';
import { writeSecretFileAtomic } from '../../common/secretFile.ts';
import { inTurn } from '../../common/inTurn.ts';
import { listOf, parseObject } from '../../common/jsonFields.ts';
import { SaasBridgeError } from '../../common/saasBridgeError.ts';
import { resolveWithinRoot } from '../../project/files/confine.ts';
import { badRequest, notFound, requireRecord } from '../../companion/http.ts';
import { dropFolder } from '../../state/board/evidence.ts';
import type { AppState } from '../../state/index.ts';
import { say } from '../texts.ts';
import { buildImportPrompt, FIGMA_SKILL_ID } from './prompt.ts';
import { requireSource, workspaceFor } from './sources.ts';

type State = Pick<AppState, 'board' | 'get' | 'missions' | 'notify' | 'panes' | 'workspaces'>;

const EVIDENCE_DIR = '.evu/evidence';
const EXECUTOR_AGENT_ID = 'pilot';
const IN_PROGRESS_RE = /desenvolv|andamento|execu|progress|doing|wip/i;
const ACTOR = 'figma-import';
const PANE_ERROR = 'The executor pane reported an error.';
const STOPPED = 'The mission was stopped before the import began.';
const AT_WORK: readonly PaneStatus[] = ['thinking', 'tool_use', 'waiting_for_input'];

export interface FigmaImportRecord {
  importId: string;
  status: 'running' | 'done' | 'failed';
  paneId: string;
  cardId: string | null;
  url: string;
  sourceId: string;
  destinationPath: string;
  startedAt: number;
  finishedAt: number | null;
  summary: string | null;
}

interface ImportRequest {
  url: string;
  sourceId: string;
  destinationPath: string;
  instructions?: string | undefined;
  target?: { missionId?: string | undefined; paneId?: string | undefined } | null | undefined;
}

type End = [status: 'done' | 'failed', summary: string];
const BROKEN_OFF: End = ['failed', 'A newer import took over its pane.'];

const endBy = (event: PaneEvent, { destinationPath }: FigmaImportRecord): End | null => {
  if (event.type === 'error') return ['failed', event.message];
  if (event.type === 'exit')
    return [event.code === 0 ? 'done' : 'failed', `The executor pane exited (code ${event.code}).`];
  if (event.type !== 'status') return null;
  if (event.status === 'error') return ['failed', PANE_ERROR];
  return event.status === 'idle' || event.status === 'done' ? ['done', `Import finished in ${destinationPath}.`] : null;
};

/** Has an executor of a mission build a Figma frame, and follows it to the end. */
export class FigmaImportService {
  readonly #state: State;
  readonly #file: string;
  readonly #records: Map<string, FigmaImportRecord>;
  /** Those whose prompt is on its way, each with the end that its pane has told since it was entered. */
  readonly #sending = new Map<FigmaImportRecord, End | null>();

  static async open(state: State, file: string): Promise<FigmaImportService> {
    const text = await inTurn(file, () => readFile(file, 'utf8')).catch(() => '');
    const records = listOf(parseObject(text)).filter(({ importId }) => typeof importId === 'string');
    const service = new FigmaImportService(state, file, records as unknown as FigmaImportRecord[]);
    service.#endUnfollowed();
    return service;
  }

  private constructor(state: State, file: string, records: FigmaImportRecord[]) {
    this.#state = state;
    this.#file = file;
    this.#records = new Map(records.map((record) => [record.importId, record]));
  }

  async startImport(request: ImportRequest): Promise<{ importId: string; paneId: string; cardId?: string }> {
    const { panes, workspaces, missions } = this.#state;
    const { url, instructions } = request;
    const { design, destinationPath, mission, reused, source } = this.#admit(request);
    const { status } = mission;
    /** Since the import was asked for: into a mission that was stopped before, it may go. */
    const isStopped = () => mission.status !== status && ['paused', 'aborted'].includes(mission.status);
    const rejected = (reason: string) => new SaasBridgeError(409, 'SEND_REJECTED', reason);

    // A pane gets the servers of its mission's sources when it starts.
    if (!mission.figmaSourceIds.includes(source.id)) {
      mission.figmaSourceIds.push(source.id);
      missions.missionChanged(mission);
    }
    const serverName = figmaServerNames(workspaces.missionFigmaSources(mission.id)).get(source.id) ?? 'figma';
    const { workspaceId, id: missionId } = mission;
    const pane =
      reused ?? (await panes.createPane({ workspaceId, missionId, adapter: 'claude', agentId: EXECUTOR_AGENT_ID }));
    const paneId = pane.id;
    if (!reused) await panes.whenPaneReady(paneId);
    await workspaces
      .attachSkillToPane(paneId, FIGMA_SKILL_ID)
      .catch((error: Error) => console.warn(`[figma-import] skill attach failed: ${error.message}`));

    if (isStopped()) throw rejected(STOPPED);
    const cardId = this.#createCard(missionId, paneId, {
      title: `Figma: ${design.fileKey}${design.nodeId ? ` · node ${design.nodeId}` : ''}`,
      description: `Importar o layout do Figma (${url}) para \`${destinationPath}\` com fidelidade ≥ 95% e evidência em \`${EVIDENCE_DIR}/\`.`,
    });
    const importId = randomUUID();
    const record: FigmaImportRecord = {
      importId,
      status: 'running',
      paneId,
      cardId,
      url,
      sourceId: source.id,
      destinationPath,
      startedAt: Date.now(),
      finishedAt: null,
      summary: null,
    };
    this.#records.set(importId, record);

    const evidenceDir = path.join(pane.cwd, cardId ? dropFolder(pane.label, cardId) : EVIDENCE_DIR);
    const parameters = {
      ...design,
      serverName,
      mode: source.mode,
      url,
      destinationPath,
      instructions,
      cardId,
      evidenceDir,
    };
    // Asked for the last time as the prompt is entered. Until then, the pane tells of other work, which may be broken off.
    const mayBegin = () => {
      this.#sending.set(record, null);
      return !isStopped();
    };
    mayBegin();
    const delivery = await panes.sendToPane(paneId, buildImportPrompt(parameters), { mayBegin });
    const end = this.#sending.get(record);
    this.#sending.delete(record);
    if (delivery !== 'taken') {
      this.#finish(record, 'failed', isStopped() ? STOPPED : 'The executor pane refused the prompt.');
      throw rejected(
        isStopped() ? STOPPED : `Pane "${paneId}" did not accept the import prompt right now — retry shortly.`,
      );
    }
    for (const other of this.#records.values()) {
      const isBefore = other !== record && other.paneId === paneId && !this.#sending.has(other);
      if (isBefore) this.#finish(other, ...BROKEN_OFF);
    }
    if (end) this.#finish(record, ...end);
    this.#save();
    return { importId, paneId, ...(cardId && { cardId }) };
  }

  getImport(importId: string): FigmaImportRecord {
    const record = this.#records.get(importId);
    if (!record) throw notFound(`Import "${importId}" does not exist.`);
    return this.#refreshed(record);
  }

  listImports(): FigmaImportRecord[] {
    return [...this.#records.values()]
      .map((record) => this.#refreshed(record))
      .sort((a, b) => b.startedAt - a.startedAt);
  }

  handlePaneEvent(event: PaneEvent): void {
    if (event.type === 'data') return; // the hot path
    const isTakenOver = [...this.#sending.keys()].some(({ paneId }) => paneId === event.paneId);
    for (const record of this.#records.values()) {
      const end = record.paneId === event.paneId && this.#endBy(event, record);
      if (!end) continue;
      if (this.#sending.has(record)) this.#sending.set(record, end);
      else this.#finish(record, ...(isTakenOver && end[0] === 'done' ? BROKEN_OFF : end));
    }
  }

  /** An agent also comes to rest when its mission is aborted. One that was so before may still get an import. */
  #endBy(event: PaneEvent, record: FigmaImportRecord): End | null {
    const end = endBy(event, record);
    const { missionId = null } = this.#state.panes.findPane(record.paneId) ?? {};
    const mission = this.#state.missions.findMission(missionId);
    const isStopped = mission?.status === 'aborted' && (mission.finishedAt ?? 0) > record.startedAt;
    return end && isStopped ? ['failed', 'The mission was aborted before the import finished.'] : end;
  }

  /** A pane that is at rest now may have been stopped in its work, as by a restart: nobody knows. */
  #endUnfollowed(): void {
    for (const record of this.#records.values()) {
      const pane = this.#state.panes.findPane(record.paneId);
      if (!pane || AT_WORK.includes(pane.status)) continue;
      this.#finish(record, 'failed', 'Evu could not follow the import to its end. Its pane shows how far it came.');
    }
  }

  /** Settles when all that has happened so far is in the file. */
  saved(): Promise<void> {
    return inTurn(this.#file, async () => {});
  }

  /** Every refusal, before anything is changed. */
  #admit({ url, sourceId, target, ...request }: ImportRequest) {
    const { panes, missions } = this.#state.get();
    const design = parseFigmaUrl(url);
    if (!design) {
      const message = 'Not a Figma file URL — expected https://www.figma.com/(file|design|proto)/<key>[?node-id=…].';
      throw new SaasBridgeError(400, 'INVALID_FIGMA_URL', message);
    }
    const destinationPath = request.destinationPath.trim();
    if (!destinationPath)
      throw badRequest('"destinationPath" is required — where in the project the layout must land.');
    const reused = target?.paneId ? requireRecord('Pane', panes, target.paneId) : undefined;
    const missionId = target?.missionId || reused?.missionId;
    if (!missionId) {
      const message =
        'Pass target.missionId (or a pane that belongs to a mission): the Figma MCP server is injected per mission.';
      throw new SaasBridgeError(400, 'NO_MISSION', message);
    }
    const mission = requireRecord('Mission', missions, missionId);
    if (reused && reused.missionId !== missionId) {
      throw new SaasBridgeError(
        409,
        'PANE_MISSION_MISMATCH',
        `Pane "${reused.id}" does not belong to mission "${missionId}".`,
      );
    }
    const workspace = workspaceFor(this.#state, missionId);
    const source = requireSource(workspace, sourceId);
    if (!figmaMcpServer(source)) {
      const message = `Figma source "${source.name}" has no personal access token (and FIGMA_API_KEY is unset) — there is no MCP server to run.`;
      throw new SaasBridgeError(409, 'FIGMA_NOT_CONFIGURED', message);
    }
    resolveWithinRoot(workspace.path, destinationPath);
    return { design, destinationPath, mission, reused, source };
  }

  #createCard(missionId: string, assigneePaneId: string, texts: { title: string; description: string }): string | null {
    const columns = this.#state
      .get()
      .boardColumns.filter((column) => column.missionId === missionId)
      .sort((a, b) => a.order - b.order);
    const column = columns.find(({ title }) => IN_PROGRESS_RE.test(title)) ?? columns[1] ?? columns[0];
    if (!column) return null;
    try {
      return this.#state.board.boardCardCreate(
        { missionId, columnId: column.id, type: 'task', assigneePaneId, ...texts },
        ACTOR,
      ).id;
    } catch (error) {
      console.warn(`[figma-import] board card not created: ${(error as Error).message}`);
      return null;
    }
  }

  /** An idle pane ends nothing here: right after the prompt it may still read as idle. */
  #refreshed(record: FigmaImportRecord): FigmaImportRecord {
    const pane = this.#state.panes.findPane(record.paneId);
    if (!pane) this.#finish(record, 'failed', 'The executor pane was closed before the import finished.');
    else if (pane.status === 'error') this.#finish(record, 'failed', PANE_ERROR);
    return { ...record };
  }

  #finish(record: FigmaImportRecord, ...[status, summary]: End): void {
    if (record.status !== 'running') return;
    Object.assign(record, { status, summary, finishedAt: Date.now() });
    const { importId, paneId, cardId, destinationPath: destination } = record;
    const cause = { importId, paneId, ...(cardId && { cardId }) };
    if (status === 'done') this.#state.notify(say('importDone', { destination }), 'info', cause);
    else this.#state.notify(say('importFailed', { destination, summary }), 'warn', cause);
    this.#save();
  }

  #save(): void {
    const text = JSON.stringify([...this.#records.values()], null, 2);
    inTurn(this.#file, () => writeSecretFileAtomic(this.#file, text)).catch((error: Error) =>
      console.warn(`[figma-import] could not persist: ${error.message}`),
    );
  }
}
