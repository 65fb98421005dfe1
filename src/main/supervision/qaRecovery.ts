import type { BoardCard } from '@halvek/shared/domain/board';
import { BOARD_GATES, type BoardGate } from '@halvek/shared/domain/boardGate';
import { columnRole } from '@halvek/shared/domain/columnRole';
import type { Pane } from '@halvek/shared/domain/pane';
import type { GateLoad } from '../state/board/index.ts';
import { finishedWith, type InboxReport, isBlockedOn } from '../state/inbox/index.ts';
import type { StateView } from '../state/index.ts';
import { adoptionTexts, type GateTexts, type LossReason, lossTexts } from './gateWords.ts';
import { shouldMove, stallMsFromEnv } from './stall.ts';
import { SweepClock } from './sweepClock.ts';
import { DEFAULT_TICK_MS, type SupervisionOptions } from './watchdog.ts';

type Level = 'warn' | 'error';

interface QaRecoveryPorts {
  snapshot(): Pick<StateView, 'missions' | 'panes' | 'boardColumns' | 'boardCards'>;
  /** The live panes of a gate, the eldest first. */
  gatePanes(missionId: string, gate: BoardGate): Pane[];
  gateLoad(missionId: string, gate: BoardGate): GateLoad[];
  reassign(cardId: string, holder: string | null, note: string, orphaned: boolean): void;
  inboxPush(report: InboxReport): void;
  /** Whether the person was asked something, on the card or by the maestro, and has not answered. */
  awaitsUser(card: BoardCard): boolean;
  announce(missionId: string, text: string, level: Level): void;
  notify(message: string, level: Level, cause: { missionId: string; cardId: string }): void;
  now?(): number;
}

export interface GateRecoveryEvent {
  missionId: string;
  cardId: string;
  cardTitle: string;
  gate: BoardGate;
  reason: LossReason;
  fromPaneId: string;
  fromLabel: string;
  /** null: the card waits for a new pane. */
  toPaneId: string | null;
  toLabel: string | null;
}

/** Since when something looks as it does. */
interface Watch {
  looks: string;
  since: number;
}

/** Recoveries that are remembered, so that none is made twice. */
const MAX_HANDLED = 2000;
/** Marks a card that has just changed hands: its new holder gets the whole time, whatever is written on it at once. */
const FRESH = 'fresh';
const GATES: readonly BoardGate[] = ['security', 'reviewer'];
const GATE_AGENTS: readonly (string | null)[] = GATES.map((gate) => BOARD_GATES[gate].agentId);

const looksOf = ({ status, metrics: { usd, outputTokens, turns } }: Pane) =>
  [status, usd, outputTokens, turns].join(':');
const stampOf = ({ updatedAt, activity }: BoardCard) => `${updatedAt}:${activity.length}`;
const isGone = (pane: Pane | undefined): pane is undefined =>
  !pane || pane.closedAt !== null || pane.status === 'done' || pane.status === 'error';

/**
 * Keeps the cards at the QA and the security gate moving. When the pane that checks a card is gone, or has long been
 * silent over it, another takes the card; without another one the maestro is told to open it, and it gets the card then.
 */
export class QaRecovery extends SweepClock {
  readonly #ports: QaRecoveryPorts;
  readonly #stallMs: number;
  readonly #panes = new Map<string, Watch>();
  readonly #cards = new Map<string, Watch>();
  readonly #handled = new Set<string>();
  /** As of the last sweep, for panes that are gone since. */
  #labels = new Map<string, string>();
  /** How stalled panes looked. They get no card until they look otherwise. */
  readonly #quarantine = new Map<string, string>();

  constructor(
    ports: QaRecoveryPorts,
    { stallMs = stallMsFromEnv(), tickMs = DEFAULT_TICK_MS }: SupervisionOptions = {},
  ) {
    super(tickMs);
    this.#ports = ports;
    this.#stallMs = stallMs;
  }

  isQuarantined(pane: Pane): boolean {
    const looked = this.#quarantine.get(pane.id);
    if (looked === looksOf(pane)) return true;
    this.#quarantine.delete(pane.id);
    return false;
  }

  /** Of these panes, the one that holds the fewest cards at the gate; among equals the first. */
  pick(missionId: string, gate: BoardGate, panes: readonly Pane[], exclude?: string): Pane | null {
    const able = panes.filter((pane) => pane.id !== exclude && !isGone(pane) && !this.isQuarantined(pane));
    if (able.length === 0) return null;
    const load = new Map(this.#ports.gateLoad(missionId, gate).map(({ paneId, cards }) => [paneId, cards]));
    const cardsOf = ({ id }: Pane) => load.get(id) ?? 0;
    return able.toSorted((a, b) => cardsOf(a) - cardsOf(b))[0]!;
  }

  tick(): GateRecoveryEvent[] {
    const { missions, panes, boardCards } = this.#ports.snapshot();
    this.#refresh(
      this.#panes,
      panes.filter(({ agentId }) => GATE_AGENTS.includes(agentId)),
      looksOf,
    );
    this.#refresh(this.#cards, boardCards, stampOf);
    for (const paneId of this.#quarantine.keys()) if (!this.#panes.has(paneId)) this.#quarantine.delete(paneId);
    if (this.#handled.size > MAX_HANDLED) this.#handled.clear();
    const events = missions.filter(shouldMove).flatMap(({ id }) => GATES.flatMap((gate) => this.#sweep(id, gate)));
    this.#labels = new Map(panes.map(({ id, label }) => [id, label]));
    return events;
  }

  #refresh<T extends { id: string }>(watches: Map<string, Watch>, rows: readonly T[], look: (row: T) => string): void {
    const since = this.#now();
    for (const row of rows) {
      const watch = watches.get(row.id);
      const looks = look(row);
      if (watch?.looks === FRESH) watch.looks = looks;
      else if (watch?.looks !== looks) watches.set(row.id, { looks, since });
    }
    if (watches.size === rows.length) return;
    const ids = new Set(rows.map(({ id }) => id));
    for (const id of watches.keys()) if (!ids.has(id)) watches.delete(id);
  }

  #sweep(missionId: string, gate: BoardGate): GateRecoveryEvent[] {
    const { panes, boardColumns, boardCards } = this.#ports.snapshot();
    const { waitRole, testRole } = BOARD_GATES[gate];
    const columnsOf = (...roles: unknown[]) =>
      new Set(
        boardColumns
          .filter((column) => column.missionId === missionId && roles.includes(columnRole(column)))
          .map(({ id }) => id),
      );
    const gateColumns = columnsOf(waitRole, testRole);
    const cards = boardCards.filter(({ columnId }) => gateColumns.has(columnId));
    if (cards.length === 0) return [];

    const pool = this.#ports.gatePanes(missionId, gate);
    for (const card of cards) if (card.assigneePaneId === null && card.qaOrphanedAt) this.#adopt(card, gate, pool);

    const testColumns = columnsOf(testRole);
    return cards.flatMap((card) => {
      if (card.assigneePaneId === null) return [];
      const holder = panes.find(({ id }) => id === card.assigneePaneId);
      if (holder && !GATE_AGENTS.includes(holder.agentId)) {
        // A developer who has ended, and whose card no reviewer could take yet.
        if (isGone(holder)) this.#adopt(card, gate, pool);
        return [];
      }
      const reason = isGone(holder)
        ? 'terminated'
        : testColumns.has(card.columnId) && this.#isStalled(card, holder)
          ? 'stalled'
          : null;
      return (reason && this.#recover(card, gate, pool, reason, holder)) ?? [];
    });
  }

  /** Silent for long, and nothing new on the card either. */
  #isStalled(card: BoardCard, holder: Pane): boolean {
    const [pane, watch] = [this.#panes.get(holder.id), this.#cards.get(card.id)];
    if (holder.status !== 'idle' || !pane || !watch) return false;
    if (finishedWith(card).includes(holder.label)) return false; // it has its verdict, and waits for the maestro
    // Another pane would only ask the person the same. After the answer, this one gets the whole time again.
    if (isBlockedOn(card, holder.label) && this.#ports.awaitsUser(card)) watch.since = this.#now();
    return this.#now() - Math.max(pane.since, watch.since) >= this.#stallMs;
  }

  #adopt(card: BoardCard, gate: BoardGate, pool: readonly Pane[]): void {
    const adopter = this.pick(card.missionId, gate, pool);
    if (adopter) this.#hand(card, adopter.id, adoptionTexts(gate, card.title, adopter.label));
  }

  #recover(
    card: BoardCard,
    gate: BoardGate,
    pool: readonly Pane[],
    reason: LossReason,
    holder: Pane | undefined,
  ): GateRecoveryEvent | null {
    const { id: cardId, missionId, title: cardTitle } = card;
    const fromPaneId = card.assigneePaneId!;
    const key = `${cardId}:${fromPaneId}:${reason}`;
    if (this.#handled.has(key)) return null;
    this.#handled.add(key);
    if (reason === 'stalled' && holder) this.#quarantine.set(holder.id, looksOf(holder));

    const taker = this.pick(missionId, gate, pool, fromPaneId);
    const fromLabel = holder?.label ?? this.#labels.get(fromPaneId) ?? fromPaneId;
    const loss = { cardTitle, gate, reason, fromLabel, toLabel: taker?.label ?? null };
    const texts = lossTexts({
      ...loss,
      stallMinutes: Math.round(this.#stallMs / 60_000),
      isFree: holder?.metrics.usd === 0,
    });
    if (this.#hand(card, taker?.id ?? null, texts)) {
      const level = taker ? 'warn' : 'error';
      this.#ports.announce(missionId, texts.spoken, level);
      this.#ports.notify(texts.spoken, level, { missionId, cardId });
    }
    return { missionId, cardId, fromPaneId, toPaneId: taker?.id ?? null, ...loss };
  }

  /** Gives the card away and reports it to the maestro. */
  #hand(card: BoardCard, holder: string | null, { note, summary, needsDecision }: GateTexts): boolean {
    const { id: cardId, missionId } = card;
    try {
      this.#ports.reassign(cardId, holder, note, holder === null);
      this.#cards.set(cardId, { looks: FRESH, since: this.#now() });
      const status = holder === null ? 'blocked' : 'progress';
      this.#ports.inboxPush({ missionId, paneId: 'evu', cardId, status, summary, needsDecision });
      return true;
    } catch (error) {
      console.error(`[gate recovery] card ${cardId} stays as it is:`, error); // the other cards still move
      return false;
    }
  }

  #now(): number {
    return this.#ports.now?.() ?? Date.now();
  }
}
