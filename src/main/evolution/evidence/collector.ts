import type { AgentExecution as Row, ExecutionFeedback } from '@halvek/shared/domain/evolution/execution';
import type { Pane, PaneMetrics, PaneStatus } from '@halvek/shared/domain/pane';
import type { EvolutionView } from '../../state/evolutionFeed/attach.ts';
import type { EvidencePort } from '../../state/evolutionFeed/ports.ts';
import type { Ledger } from '../service/ledger.ts';
import type { EvolutionRepository } from '../store/repository.ts';
import type { Lineages } from './lineage.ts';
import { newExecution } from './newExecution.ts';
import { addUsage, raiseMark, type Usage, usageOf } from './usage.ts';
import { acceptedOutcome, closingVerdict, ended, failed, gateOf, rejectionOf, type Verdict } from './verdicts.ts';

/** Usage comes with every answer of a model, and is written this much later. */
const USAGE_FLUSH_MS = 1000;

interface Options extends EvolutionView {
  repo: EvolutionRepository;
  ledger: Ledger;
  lineages: Lineages;
  onSettled: (row: Row) => void;
}

/** Records each stretch of an agent's work from what happens to panes, cards and missions. It only observes. */
export class EvidenceCollector implements EvidencePort {
  readonly #deps: Options;
  /** The rows without an outcome. */
  readonly #open = new Map<string, Row>();
  /** The rows, open or settled, that the file is behind of. */
  readonly #unwritten = new Map<string, Row>();
  #flushTimer: NodeJS.Timeout | undefined;
  /** By pane: the row that its messages and usage count on, and the one that it opened last. */
  readonly #currentRow = new Map<string, Row>();
  readonly #lastRow = new Map<string, string>();
  readonly #usageMark = new Map<string, Usage>();
  /** The rows whose first message has come: any further one is a correction. */
  readonly #instructed = new WeakSet<Row>();

  constructor(options: Options) {
    this.#deps = options;
    for (const row of options.repo.listOpenExecutions()) {
      this.#open.set(row.id, row);
      this.#instructed.add(row);
    }
  }

  /** Ends the rows of which nothing more can be heard: a deleted mission or a closed workspace tells nobody. */
  settleOrphans(): void {
    const waits = (row: Row) => (row.endedAt === null ? gateOf(this.#cardRole(row)) : this.#cardRole(row)) !== null;
    for (const row of this.#openRows((one) => !this.#deps.paneById(one.paneId) && !waits(one))) {
      this.#settle(row, ended('unknown'), row.updatedAt);
    }
  }

  onPaneCreated(pane: Pane): void {
    this.#begin(pane, null);
  }

  onCardAssigned(cardId: string, paneId: string | null): void {
    const next = paneId ? this.#begin(this.#deps.paneById(paneId), cardId) : null;
    if (next?.role !== 'worker' || gateOf(this.#cardRole(next))) return;
    // What another agent has reported done was not accepted.
    const isLeft = (row: Row) => row.cardId === cardId && row.role === 'worker' && row.endedAt !== null;
    for (const row of this.#openRows(isLeft)) this.#settle(row, failed('abandoned'));
  }

  onPaneStatus(pane: Pane, previous: PaneStatus, next: PaneStatus): void {
    if (previous !== 'error' || next === 'error' || next === 'done') return;
    this.#change(this.#current(pane.id), (row) => row.recoveries++);
  }

  onPaneMetrics(pane: Pane, previous: PaneMetrics, next: PaneMetrics): void {
    if (!this.#deps.lineages.agentOf(pane)) return;
    const mark = this.#usageMark.get(pane.id) ?? usageOf(previous);
    this.#usageMark.set(pane.id, mark);
    const more = raiseMark(mark, usageOf(next));
    const row = more && this.#currentOrLast(pane.id);
    if (!row) return;
    addUsage(row, more);
    this.#touch(row);
    this.#flushTimer ??= setTimeout(() => this.flush(), USAGE_FLUSH_MS).unref();
  }

  onPaneMessage(paneId: string, source: 'user' | 'maestro'): void {
    const row = this.#current(paneId) ?? this.#begin(this.#deps.paneById(paneId), null);
    if (!row) return;
    if (!this.#instructed.has(row)) this.#instructed.add(row);
    else this.#change(row, () => row[source === 'maestro' ? 'agentCorrections' : 'humanCorrections']++);
  }

  onCardMoved({ cardId, fromRole, toRole, assigneeBefore }: Parameters<EvidencePort['onCardMoved']>[0]): void {
    if (fromRole === toRole) return;
    const worker = this.#workerRowOf(cardId);
    const judge = this.#gateRowOf(assigneeBefore, cardId);
    const [left, entered] = [gateOf(fromRole), gateOf(toRole)];

    if (entered && !left) this.#change(worker, (row) => (row.retries = row.deliveries++));
    if (left === 'qa' && (toRole === 'bug' || toRole === 'done')) {
      for (const row of [worker, judge]) if (row) row[toRole === 'bug' ? 'qaFailed' : 'qaPassed']++; // written below
    }
    if (worker && toRole === 'done') this.#settle(worker, acceptedOutcome(worker));
    if (worker && toRole === 'bug') {
      worker.rework++;
      // While its pane is there, the same agent mends the card on the same row.
      if (worker.endedAt === null) this.#write(worker);
      else this.#settle(worker, rejectionOf(worker, left));
    }
    if (judge && left && entered !== left) this.#settle(judge, ended('success'));
  }

  onSecurityVerdict(cardId: string, verdict: 'passed' | 'failed', gatePaneId: string | null): void {
    for (const one of [this.#workerRowOf(cardId), this.#gateRowOf(gatePaneId, cardId)]) {
      this.#change(one, (row) => row[verdict === 'passed' ? 'securityPassed' : 'securityFailed']++);
    }
  }

  onReport({ paneId, cardId, status }: Parameters<EvidencePort['onReport']>[0]): void {
    const known = cardId ? this.#anyRowOf(paneId, cardId) : this.#currentOrLast(paneId);
    const row = known ?? this.#openRow(this.#deps.paneById(paneId), cardId);
    if (!row) return;
    row.reports[status]++;
    const isOver = status === 'failed' || (status === 'done' && !row.cardId); // a card is judged on the board
    if (isOver && row.role === 'worker' && !row.outcome) {
      this.#settle(row, status === 'failed' ? failed('reported_failed') : ended('success'));
    } else this.#write(row);
  }

  onPaneClosed(pane: Pane): void {
    this.#usageMark.delete(pane.id);
    this.#currentRow.delete(pane.id);
    const at = this.#deps.now();
    for (const row of this.#runningRows(pane.id)) {
      const verdict = closingVerdict(row, pane.status, this.#cardRole(row));
      // Many close a pane as soon as it has reported, and then move its card.
      const mayBeAccepted = row.role === 'worker' && row.reports.done > 0 && verdict?.failureCategory === 'abandoned';
      if (verdict && !mayBeAccepted) this.#settle(row, verdict, at);
      else this.#change(row, () => stamp(row, at));
    }
  }

  onMissionFinished(missionId: string, outcome: 'done' | 'aborted', abortedByBudget: boolean): void {
    const at = this.#deps.now();
    for (const row of this.#openRows((one) => one.missionId === missionId)) {
      const verdict =
        outcome === 'aborted'
          ? failed(abortedByBudget ? 'budget_exceeded' : 'mission_aborted')
          : closingVerdict(row, this.#deps.paneById(row.paneId)?.status, this.#cardRole(row));
      this.#settle(row, verdict ?? ended('partial'), at);
    }
  }

  /** null: there is no such row. */
  setFeedback(executionId: string, feedback: ExecutionFeedback): Row | null {
    const row = this.#byId(executionId);
    this.#change(row, (one) => (one.feedback = feedback));
    if (this.#unwritten.has(executionId)) throw new Error('The rating could not be saved.');
    return row;
  }

  /** Sends no notice: usage alone is not worth reading all again. */
  flush(): void {
    clearTimeout(this.#flushTimer);
    this.#flushTimer = undefined;
    for (const row of this.#unwritten.values()) this.#store(row);
  }

  /** Newest first. */
  #openRows(matches: (row: Row) => boolean): Row[] {
    return [...this.#open.values()].filter(matches).sort((a, b) => b.startedAt - a.startedAt);
  }

  #runningRows(paneId: string): Row[] {
    return this.#openRows((row) => row.paneId === paneId && row.endedAt === null);
  }

  #workerRowOf(cardId: string): Row | undefined {
    return this.#openRows((row) => row.cardId === cardId && row.role === 'worker')[0];
  }

  #gateRowOf(paneId: string | null, cardId: string): Row | undefined {
    return this.#openRows((row) => row.paneId === paneId && row.cardId === cardId && row.role === 'gate')[0];
  }

  /** A report can come a moment after its card was accepted. */
  #anyRowOf(paneId: string, cardId: string): Row | null {
    const matches = (row: Row) => row.paneId === paneId && row.cardId === cardId;
    const held = this.#openRows(matches)[0] ?? this.#unwritten.values().find(matches);
    return held ?? this.#deps.repo.latestExecutionOf(paneId, cardId);
  }

  #current(paneId: string): Row | undefined {
    const row = this.#currentRow.get(paneId);
    return row?.endedAt === null ? row : this.#runningRows(paneId)[0];
  }

  #currentOrLast(paneId: string): Row | null {
    const last = this.#lastRow.get(paneId);
    return this.#current(paneId) ?? (last ? this.#byId(last) : null);
  }

  #byId(id: string): Row | null {
    return this.#open.get(id) ?? this.#unwritten.get(id) ?? this.#deps.repo.getExecution(id);
  }

  #cardRole({ cardId }: Row) {
    return cardId ? this.#deps.cardRole(cardId) : null;
  }

  #begin(pane: Pane | null, cardId: string | null): Row | null {
    const row = this.#openRow(pane, cardId);
    if (row) this.#currentRow.set(row.paneId, row);
    return row;
  }

  /** null: the pane is not tracked, or evolution is off. Rows that are open go on all the same. */
  #openRow(pane: Pane | null, cardId: string | null): Row | null {
    const { lineages, settings, gateAgentOf, now } = this.#deps;
    const agent = lineages.agentOf(pane);
    if (!pane || !agent || !settings().enabled) return null;
    const [same] = cardId ? this.#openRows((row) => row.paneId === pane.id && row.cardId === cardId) : [];
    if (same) return same;
    const cardless = this.#runningRows(pane.id).find((row) => row.cardId === null);
    if (cardId) this.#change(cardless, (row) => (row.cardId = cardId));
    if (cardless) return cardless;

    const version = lineages.activeVersion(agent.id);
    if (!version) return null;
    const role = Object.values(gateAgentOf).includes(agent.id) ? 'gate' : 'worker';
    const row = newExecution(pane, version, { role, cardId, at: now() });
    this.#open.set(row.id, row);
    this.#lastRow.set(pane.id, row.id);
    this.#write(row);
    return row;
  }

  /** The first settlement stays. */
  #settle(row: Row, verdict: Verdict, at = this.#deps.now()): void {
    if (row.outcome) return;
    Object.assign(row, verdict);
    stamp(row, at);
    this.#open.delete(row.id);
    this.#write(row);
    this.#deps.onSettled(row);
  }

  #change(row: Row | null | undefined, change: (row: Row) => unknown): void {
    if (!row) return;
    change(row);
    this.#write(row);
  }

  #write(row: Row): void {
    this.#touch(row);
    this.#store(row);
    this.#deps.ledger.changed('execution', row.agentId, row.id);
  }

  #touch(row: Row): void {
    row.updatedAt = this.#deps.now();
    this.#unwritten.set(row.id, row);
  }

  /** A row that cannot be written waits for the next flush, and the rest of the event still counts. */
  #store(row: Row): void {
    try {
      this.#deps.repo.putExecution(row);
      this.#unwritten.delete(row.id);
    } catch (error) {
      console.error('[evolution] execution not saved:', error);
    }
  }
}

const stamp = (row: Row, at: number) => {
  row.endedAt ??= at;
  row.durationMs = Math.max(0, row.endedAt - row.startedAt);
};
