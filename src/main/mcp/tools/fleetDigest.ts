/** Where a mission stands, and what the maestro has to do about it; told from plain records. */
import type { BoardCard, BoardColumn } from '@halvek/shared/domain/board';
import { gateOf } from '@halvek/shared/domain/boardGate';
import { type BoardColumnRole, columnRole } from '@halvek/shared/domain/columnRole';
import type { Pane, PaneStatus } from '@halvek/shared/domain/pane';
import type { GateLoad } from '../../state/board/index.ts';
import { finishedWith } from '../../state/inbox/index.ts';
import { STALL_SILENCE_MS } from '../kit/panes.ts';

export interface MissionWork {
  columns: readonly Readonly<BoardColumn>[];
  cards: readonly Readonly<BoardCard>[];
  /** Its open panes in the order of the grid, without the maestro's. */
  executors: readonly Readonly<Pane>[];
  /** The person's own. They may have put a card into one, or have asked for it to be done there. */
  usersPanes: readonly Readonly<Pane>[];
  reviewerLoad: GateLoad[];
  securityLoad: GateLoad[];
  /** Since the pane's last event; null when it has had none. */
  silentMs(paneId: string): number | null;
  /** Whether the pane that holds the card was sent it, and works, or goes on once it has an answer. */
  isAtWorkOn(card: Readonly<BoardCard>): boolean;
}

type Card = Readonly<BoardCard>;

/** Silence in one of these may mean that the pane hangs. */
const BUSY: ReadonlySet<PaneStatus> = new Set(['thinking', 'tool_use', 'waiting_for_input']);

const cardsByRole = ({ columns, cards }: MissionWork) => {
  const roles = new Map(columns.map((column) => [column.id, columnRole(column)]));
  const sorted = cards.toSorted((a, b) => a.order - b.order);
  return {
    sorted,
    roleOf: ({ columnId }: Card) => roles.get(columnId) ?? null,
    inRole: (role: BoardColumnRole) => sorted.filter(({ columnId }) => roles.get(columnId) === role),
  };
};

const named = ({ id, title }: Card) => ({ cardId: id, title });
const held = (card: Card) => ({ ...named(card), assigneePaneId: card.assigneePaneId });
const isAmong = (load: GateLoad[], { assigneePaneId }: Card) => load.some(({ paneId }) => paneId === assigneePaneId);

/** The queues of both gates. Security stands first, as on the board: what waits there holds up everything behind it. */
export const boardDigest = (work: MissionWork) => {
  const { inRole } = cardsByRole(work);
  // A card that its checker was sent is moved a moment later, or when its prompt's turn comes. Until then it would be
  // sent again. One that only its developer holds still waits.
  const atGate = (wait: BoardColumnRole, test: BoardColumnRole, checkers: GateLoad[]) => {
    const { sent = [], waiting = [] } = Object.groupBy(inRole(wait), (card) =>
      isAmong(checkers, card) && work.isAtWorkOn(card) ? 'sent' : 'waiting',
    );
    return { waiting: waiting.map(held), checked: [...inRole(test), ...sent].map(held) };
  };
  const security = atGate('sec_wait', 'sec_test', work.securityLoad);
  const qa = atGate('qa_wait', 'qa_test', work.reviewerLoad);
  return {
    waitingForSecurity: security.waiting,
    inSecurityReview: security.checked,
    waitingForQa: qa.waiting,
    inTest: qa.checked,
    bugs: inRole('bug').map(held),
    reviewerLoad: work.reviewerLoad,
    securityLoad: work.securityLoad,
  };
};

/** Work that nobody does, and panes that do nothing. `nudge` orders what follows from it. */
export const fleetDigest = (work: MissionWork) => {
  const lists = fleetLists(work);
  const nudge = fleetOrders(lists, work.reviewerLoad.length > 0, work.securityLoad.length > 0).join(' ');
  return { ...lists, ...(nudge && { nudge }) };
};

const fleetLists = (work: MissionWork) => {
  const { executors, cards, reviewerLoad, securityLoad } = work;
  const { sorted, roleOf, inRole } = cardsByRole(work);
  const holders = new Set(cards.map(({ assigneePaneId }) => assigneePaneId));
  // While a card is judged, its developer waits for what comes back.
  for (const card of cards) if (roleOf(card) !== 'done') holders.add(card.previousAssigneePaneId ?? null);
  const idle = executors.filter(({ id, status }) => (status === 'idle' || status === 'done') && !holders.has(id));
  const working = executors.filter(({ status }) => status !== 'error');
  const holding = [...executors, ...work.usersPanes];
  const canWork = (paneId: string) => holding.some(({ id, status }) => id === paneId && status !== 'error');
  const hasNoHolder = ({ assigneePaneId }: Card) => assigneePaneId === null;
  const unheldBy = (checkers: GateLoad[], wait: BoardColumnRole) =>
    inRole(wait).flatMap((card) => (isAmong(checkers, card) ? [] : held(card)));

  return {
    unassignedCards: inRole('backlog')
      .filter((card) => hasNoHolder(card) && finishedWith(card).length === 0)
      .map(named),
    idleReviewers: idle.filter(({ agentId }) => agentId === 'reviewer').map(({ id, label }) => ({ paneId: id, label })),
    qaWaitingNoReviewer: unheldBy(reviewerLoad, 'qa_wait'),
    securityWaitingNoAgent: unheldBy(securityLoad, 'sec_wait'),
    bugsNoOwner: inRole('bug').filter(hasNoHolder).map(named),
    orphanCards: sorted
      .filter(({ assigneePaneId }) => assigneePaneId !== null && !canWork(assigneePaneId))
      .map((card) => ({
        ...named(card),
        coluna: roleOf(card) ?? 'desconhecida',
        motivo: holding.some(({ id }) => id === card.assigneePaneId) ? 'pane em erro' : 'pane não existe mais',
      })),
    idleExecutors: idle
      .filter(({ agentId }) => gateOf(agentId) === null)
      .map(({ id, label, agentLabel }) => ({ paneId: id, label, agent: agentLabel })),
    stalledPanes: working.flatMap(({ id, label, status }) => {
      const silentMs = BUSY.has(status) ? work.silentMs(id) : null;
      if (silentMs === null || silentMs <= STALL_SILENCE_MS) return [];
      return [{ paneId: id, label, status, silentMinutes: Math.round(silentMs / 60_000) }];
    }),
  };
};

type FleetLists = ReturnType<typeof fleetLists>;

const titles = (cards: readonly { title: string }[]) => cards.map(({ title }) => title).join(', ');

const fleetOrders = (fleet: FleetLists, hasReviewer: boolean, hasSecurityAgent: boolean): string[] => {
  const { unassignedCards, idleReviewers, qaWaitingNoReviewer, securityWaitingNoAgent, bugsNoOwner } = fleet;
  const { orphanCards, idleExecutors, stalledPanes } = fleet;
  const orders: string[] = [];

  if (securityWaitingNoAgent.length > 0) {
    const cards = `${securityWaitingNoAgent.length} card(s) no gate de segurança sem auditor: ${titles(securityWaitingNoAgent)}.`;
    orders.push(
      hasSecurityAgent
        ? `${cards} Atribua ao agente de segurança (board_card_update assigneePaneId) e despache com pane_send AGORA — o QA está bloqueado atrás deste gate.`
        : `${cards} A missão NÃO TEM pane de segurança — abra uma (pane_create agentId=security) e atribua; nenhum card chega ao reviewer sem veredito aprovado, então a fila de QA inteira fica parada atrás destes.`,
    );
  }
  if (qaWaitingNoReviewer.length > 0) {
    const cards = `${qaWaitingNoReviewer.length} card(s) em Aguardando QA sem revisor: ${titles(qaWaitingNoReviewer)}.`;
    orders.push(
      hasReviewer
        ? `${cards} Atribua a um revisor (board_card_update assigneePaneId) e despache com pane_send AGORA, antes de qualquer trabalho novo.`
        : `${cards} A missão NÃO TEM pane de revisor — abra uma (pane_create agentId=reviewer) e atribua; sem isso esses cards não saem do lugar.`,
    );
  }
  if (bugsNoOwner.length > 0) {
    orders.push(
      `${bugsNoOwner.length} bug(s) sem dono: ${titles(bugsNoOwner)}. Bug que voltou do QA tem prioridade sobre feature nova — mande para um desenvolvedor.`,
    );
  }
  if (orphanCards.length > 0) {
    const cards = orphanCards.map(({ title, coluna, motivo }) => `${title} (${coluna}, ${motivo})`).join(', ');
    orders.push(
      `${orphanCards.length} card(s) com dono que não pode trabalhar: ${cards}. Reatribua a uma pane viva — o quadro diz que têm dono, e não têm. Feche a pane morta com pane_close.`,
    );
  }
  if (unassignedCards.length > 0) {
    const cards = `${unassignedCards.length} card(s) sem dono no backlog e`;
    orders.push(
      idleExecutors.length > 0
        ? `${cards} ${idleExecutors.length} executor(es) parado(s): despache AGORA, com um pane_send por executor livre, ANTES de esperar de novo.`
        : `${cards} nenhum executor livre: abra pane(s) com pane_create e despache, ou aceite um report para liberar alguém. Um card que mexe nos mesmos arquivos que outro em andamento vai para a pane desse, já, com pane_send: ele espera na fila.`,
    );
  } else if (idleExecutors.length > 0) {
    orders.push(
      `${idleExecutors.length} executor(es) parado(s) sem card: dê trabalho a eles ou feche-os com pane_close — pane ociosa aberta só carrega contexto. Isto NÃO vale para revisores.`,
    );
  }
  if (idleReviewers.length > 0 && qaWaitingNoReviewer.length > 0) {
    const labels = idleReviewers.map(({ label }) => label).join(', ');
    orders.push(
      `${idleReviewers.length} revisor(es) livre(s) (${labels}) com card esperando QA: atribua e despache com pane_send. NÃO feche revisor livre — ele vive entre cards, e fechá-lo é o que faz a fila de QA travar e você ter que abrir outro.`,
    );
  }
  if (stalledPanes.length > 0) {
    const panes = stalledPanes
      .map(({ label, status, silentMinutes }) => `${label} (${status}, ${silentMinutes} min em silêncio)`)
      .join(', ');
    orders.push(
      `Possível travamento: ${panes}. Cheque com pane_read; se pediu resposta, responda com pane_send; se morreu, feche e reabra a tarefa.`,
    );
  }
  return orders;
};
