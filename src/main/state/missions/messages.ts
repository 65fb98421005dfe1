import { formatAttachments } from '@halvek/shared/domain/attachment';
import { openBoardCards } from '@halvek/shared/domain/board';
import { type Mission, MISSION_ENDED, MISSION_LIVE_STATUSES } from '@halvek/shared/domain/mission';
import { isExecutorOf } from '@halvek/shared/domain/pane';
import { cutText } from '@halvek/shared/values';
import { userEcho } from '../../panes/echo.ts';
import type { StateContext } from '../core/context.ts';
import { hasEndedSince } from '../inbox/index.ts';
import { say } from '../texts.ts';
import { chosenAnswer } from './chosenAnswer.ts';
import { type CloseQuestion, isCloseConfirmation } from './closeReply.ts';
import type { MissionMessages } from './index.ts';
import { CLOSE_CONFIRMED } from './personsWords.ts';

type Uses =
  | 'announceVoice'
  | 'maestroPanes'
  | 'maestros'
  | 'missions'
  | 'missionLists'
  | 'notify'
  | 'observers'
  | 'panes'
  | 'userSay'
  | 'watchdog';

const MAX_REASON_LENGTH = 300;

/**
 * What the user says to a mission. Whether it may be closed is recorded here alone, from the user's own words: nothing
 * that an agent calls leads here.
 */
export const createMessages = ({ state, store, now }: StateContext<Uses>): MissionMessages => {
  /** Of the question whether to close. It stays open during a pause, in which the watchdog forgets what was asked. */
  const closeChoices = new WeakMap<Mission, readonly string[]>();

  const setClose = (mission: Mission, fields: Partial<Pick<Mission, 'closeAskedAt' | 'closeConfirmedAt'>>) => {
    state.missions.missionChanged(Object.assign(mission, fields)); // the mission's panel asks the question too
  };

  const missionReopenable = (missionId: string) => {
    const mission = state.missions.findMission(missionId);
    return (
      mission !== undefined &&
      mission.maestro !== 'mock' &&
      !mission.skillReview &&
      MISSION_ENDED.includes(mission.status)
    );
  };

  const isPaused = (missionId: string) => {
    const mission = state.missions.findMission(missionId);
    return mission !== undefined && mission.maestro !== 'mock' && mission.status === 'paused';
  };
  const goesOnByMessage = (missionId: string) => isPaused(missionId) || missionReopenable(missionId);

  /** Between two maestros, too. */
  const standsStill = (missionId: string) => {
    const mission = state.missions.findMission(missionId);
    return mission !== undefined && mission.maestro !== 'mock' && MISSION_LIVE_STATUSES.includes(mission.status);
  };

  const reopenBlockedByBudget = (missionId: string) => {
    const mission = state.missions.findMission(missionId);
    return mission !== undefined && mission.maxUsd !== null && mission.usd >= mission.maxUsd;
  };

  const budgetBlockedMessage = () => say('budgetReached');

  const deliverToMaestro = (missionId: string, text: string) => {
    const delivered = state.maestros.liveMaestro(missionId)?.send(text) ?? false;
    if (delivered) {
      state.missions.rememberSaid(missionId, 'user', text);
      state.observers.maestroMessaged(missionId);
      state.maestroPanes?.setStatus(missionId, 'thinking');
    }
    return delivered;
  };

  const revokeCloseConfirmation: MissionMessages['revokeCloseConfirmation'] = (missionId, { keepAsk = false } = {}) => {
    const mission = state.missions.findMission(missionId);
    if (!mission) return;
    const { closeAskedAt, closeConfirmedAt } = mission;
    if (closeConfirmedAt === null && (keepAsk || closeAskedAt === null)) return;
    setClose(mission, { closeAskedAt: keepAsk ? closeAskedAt : null, closeConfirmedAt: null });
  };

  const unanswered: MissionMessages['unanswered'] = ({ missionId, questions }) => {
    const open = questions.filter(({ status }) => status === 'open');
    if (open.length === 0) return [];
    const heardAt = state.missionLists.getMissionTalk(missionId).findLast(({ from }) => from === 'user')?.at ?? 0;
    return open.filter(({ createdAt }) => createdAt >= heardAt);
  };

  /** The last question to the user, and what they were told or asked since, on the board too. */
  const lastQuestion = (missionId: string): CloseQuestion => {
    const talk = state.missionLists.getMissionTalk(missionId);
    const at = talk.findLastIndex(({ asks }) => asks);
    const { text = '', at: askedAt = Infinity } = talk[at] ?? {};
    const cards = store.snapshot.boardCards.filter((card) => card.missionId === missionId);
    const since = [
      ...(at < 0 ? [] : talk.slice(at + 1).flatMap((said) => (said.from === 'maestro' ? said.text : []))),
      ...cards.flatMap(unanswered).flatMap((question) => (question.createdAt > askedAt ? `${question.text}?` : [])),
    ];
    return { text, since: since.join('\n') };
  };

  const recordCloseAnswer = (missionId: string, text: string) => {
    const mission = state.missions.findMission(missionId);
    if (!mission) return;
    const confirms = isCloseConfirmation(text, lastQuestion(missionId));
    // Any other answer means that the user wants to go on: the maestro has to ask again.
    if (mission.closeAskedAt !== null) {
      setClose(mission, { closeAskedAt: null, closeConfirmedAt: confirms ? now() : null });
    } else if (!confirms) {
      revokeCloseConfirmation(missionId);
    }
  };

  const awaitsUser: MissionMessages['awaitsUser'] = (missionId) => {
    const mission = state.missions.findMission(missionId);
    return mission !== undefined && (mission.closeAskedAt !== null || !!state.watchdog?.pendingDecision(mission.id));
  };

  const cardAwaitsUser: MissionMessages['cardAwaitsUser'] = (card) =>
    unanswered(card).some(({ createdAt }) => !hasEndedSince(card, createdAt));

  const markMissionCloseAsked = (missionId: string) => {
    const mission = state.missions.findMission(missionId);
    if (mission) setClose(mission, { closeAskedAt: now(), closeConfirmedAt: null });
  };

  const confirmMissionClose = (missionId: string) => {
    const mission = state.missions.requireMission(missionId);
    return state.missions.missionChanged(Object.assign(mission, { closeAskedAt: null, closeConfirmedAt: now() }));
  };

  const openChoices = (missionId: string): readonly string[] => {
    const decision = state.watchdog?.pendingDecision(missionId);
    if (decision) return decision.choices;
    const mission = state.missions.findMission(missionId);
    return (mission && mission.closeAskedAt !== null && closeChoices.get(mission)) || [];
  };

  const sendUserMessage: MissionMessages['sendUserMessage'] = async (missionId, written, attachments = []) => {
    const text = chosenAnswer(written, openChoices(missionId));
    const body = text + formatAttachments(attachments);
    /** In the maestro's pane, where the answer will stand too, and to whoever follows the mission from elsewhere. */
    const show = (how?: string) => {
      state.maestroPanes?.push(missionId, userEcho(text.replaceAll('\n', '\r\n'), how));
      state.userSay?.(missionId, written, attachments);
    };
    /** The first thing that the maestro hears when the mission goes on. */
    const keep = () => {
      state.missions.keepUnheard(missionId, [body]);
      state.missions.rememberSaid(missionId, 'user', body);
      state.watchdog?.touch(missionId, 'user'); // it may be the answer to what the maestro has asked
      show(say('untilItGoesOn'));
    };
    if (goesOnByMessage(missionId)) {
      const hadEnded = !isPaused(missionId);
      if (hadEnded) revokeCloseConfirmation(missionId);
      else recordCloseAnswer(missionId, text); // to what was asked before the pause
      if (reopenBlockedByBudget(missionId)) {
        keep();
        const message = budgetBlockedMessage();
        state.notify(message, 'warn', { missionId });
        return { accepted: true, blocked: 'budget', message };
      }
      state.watchdog?.touch(missionId, 'user'); // it may be the answer to what the maestro has asked
      const { status, summary } = await state.missions.reopenMissionWithMessage(missionId, body);
      state.userSay?.(missionId, written, attachments); // the maestro's new pane shows all that was said
      if (status !== 'failed') return { accepted: true, ...(hadEnded && { reopened: true }) };
      return { accepted: true, ...(summary && { message: summary }) }; // the next start hears it
    }
    recordCloseAnswer(missionId, text);
    await state.maestros.showMaestro(missionId);
    if (deliverToMaestro(missionId, body)) show();
    else if (standsStill(missionId)) keep();
    else return { accepted: false };
    return { accepted: true };
  };

  return {
    missionReopenable,
    goesOnByMessage,
    reopenBlockedByBudget,
    budgetBlockedMessage,
    deliverToMaestro,
    revokeCloseConfirmation,
    recordCloseAnswer,
    confirmMissionClose,
    sendUserMessage,
    isCloseConfirmation,

    async sendUserPaneMessage(paneId, prompt, attachments) {
      const pane = state.panes.findPane(paneId);
      if (pane?.engine === 'maestro' && pane.missionId) {
        return (await sendUserMessage(pane.missionId, prompt, attachments)).accepted;
      }
      const accepted = (await state.panes.sendToPane(paneId, prompt, { attachments, byPerson: true })) === 'taken';
      if (accepted) state.observers.paneMessaged(paneId, 'user');
      return accepted;
    },

    async closeMissionByUser(missionId) {
      const mission = state.missions.requireMission(missionId);
      if (!MISSION_LIVE_STATUSES.includes(mission.status)) return mission;
      confirmMissionClose(missionId);
      if (deliverToMaestro(missionId, CLOSE_CONFIRMED)) return mission;
      const unmerged = await state.missions.unmergedBranch(missionId);
      const isStillOpen = MISSION_LIVE_STATUSES.includes(state.missions.requireMission(missionId).status);
      return isStillOpen ? state.missions.finishMission(missionId, unmerged) : mission;
    },

    awaitsUser,
    cardAwaitsUser,
    unanswered,
    markMissionCloseAsked,

    userAsked(missionId, question, { closes = false, choices = [] } = {}) {
      const mission = state.missions.findMission(missionId);
      if (mission) closeChoices.set(mission, choices);
      if (closes) markMissionCloseAsked(missionId);
      else if (mission && mission.closeAskedAt !== null) setClose(mission, { closeAskedAt: null });
      state.watchdog?.askUser(missionId, { question, choices });
      state.maestros.news.userAsked(missionId, { closes });
      const show = () => state.maestroPanes?.setStatus(missionId, 'waiting_for_input'); // until the user's next message
      show();
      // Its pane is the one place that shows the choices.
      void state.maestros.showMaestro(missionId).then(() => awaitsUser(missionId) && show());
    },

    withdrawQuestion(missionId) {
      const question = state.watchdog?.pendingDecision(missionId)?.question ?? null;
      if (question === null) return null;
      state.watchdog?.touch(missionId, 'user');
      state.maestroPanes?.setStatus(missionId, state.maestros.isResting(missionId) ? 'idle' : 'thinking');
      return question;
    },

    maestroTurnState(missionId) {
      const { panes, boardColumns, boardCards } = store.snapshot;
      const openCards = openBoardCards(missionId, boardColumns, boardCards);
      // Questions on cards too: told to go on, it would pay for one turn after the other until they are answered.
      const asksOnCard = openCards.some((card) => unanswered(card).some(({ askedBy }) => askedBy === 'maestro'));
      // What an agent has asked holds it only once no card can go on without the user. A story waits for its tasks.
      const stories = new Set(openCards.map(({ parentId }) => parentId));
      const tasks = openCards.filter(({ id }) => !stories.has(id));
      const allWait = tasks.length > 0 && tasks.every(cardAwaitsUser);
      const lacksOnlyMerge = openCards.length === 0 && state.maestros.news.awaitsCheckout(missionId);
      return {
        awaitingUser: asksOnCard || allWait || lacksOnlyMerge || awaitsUser(missionId),
        livePanes: panes.some((pane) => isExecutorOf(pane, missionId)),
        openWork: openCards.length > 0,
      };
    },

    maestroStalled(missionId, reason) {
      const message = reason
        ? say('maestroRefused', { reason: cutText(reason, MAX_REASON_LENGTH) })
        : say('maestroStalled');
      state.notify(message, 'warn', { missionId });
      state.announceVoice(missionId, message, 'warn');
    },
  };
};
