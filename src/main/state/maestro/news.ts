import { isExecutorOf, isPersonsOwn, type Pane, type PaneStatus } from '@halvek/shared/domain/pane';
import { asAppMessage } from '../../maestro/brief/brief.ts';
import type { StateContext } from '../core/context.ts';
import { isNews, type Standing, standingOf } from '../panes/standing.ts';
import { CheckoutWatch, type Settling } from './checkoutWatch.ts';
import { isOpen } from './exit.ts';

type Uses = 'inbox' | 'maestroPanes' | 'maestros' | 'missions' | 'panes' | 'watchdog';

/** What a maestro knows of its panes. It is not woken to hear it again. */
export type MaestroNews = ReturnType<typeof createMaestroNews>;

const HAPPENED: Record<Exclude<Standing, 'works'>, string> = {
  rests: 'has come to rest',
  asks: 'asks something',
  ended: 'has ended: its program is gone',
};

/** Stands among the panes that ask: the maestro asks the user to commit their files for its sake. */
const CHECKOUT = 'checkout';
const FREED =
  'The user has settled what kept git_merge from merging: call it as soon as the work is ready. If that needs what they ' +
  'have committed, have an executor merge it into your branch first.';

export const createMaestroNews = ({ state, store }: StateContext<Uses>) => {
  const told = new Map<string, string>();
  /** Their coming to rest says nothing new: they were given no work yet, or have reported how it ended. */
  const settled = new Set<string>();
  /** The pane that was last sent a card. */
  const sentTo = new Map<string, string>();
  /** By pane, how many prompts are on their way to it. */
  const onTheWay = new Map<string, number>();
  /** By mission, all of the news with which its maestro was last woken. */
  const wokenFor = new Map<string, ReadonlySet<string>>();
  /** By mission, the panes whose question its maestro has passed on to the person, and `CHECKOUT`. */
  const passedOn = new Map<string, Set<string>>();
  /** By mission, that question, once it is settled without an answer. */
  const withdrawn = new Map<string, string>();
  /** The question with which the maestro last saw the pane. */
  const seenAsking = new Map<string, string>();
  /** Panes that others than their maestro have closed. */
  const gone = new Map<string, Readonly<Pane>>();
  /** The person's own panes that have work from a maestro, which they have asked for, until it hears of its end. */
  const lentTo = new Map<string, string>();

  /** Missions whose merge was refused for the user's sake, until their maestro asks the user: its question is about that. */
  const toAsk = new Set<string>();
  /** Those that may go on now. */
  const freed = new Set<string>();

  const looksOf = (paneId: string) =>
    `${state.panes.findPane(paneId)?.status} ${state.panes.paneStatusChanges(paneId)}`;
  const keyOf = (paneIds: readonly string[]) => `all ${[...paneIds].sort().join(' ')}`;
  const looksOfAll = (paneIds: readonly string[]) => paneIds.map(looksOf).sort().join();
  const isKnown = (paneId: string) => told.get(paneId) === looksOf(paneId);
  const questionOf = (paneId: string) => {
    const pending = state.panes.pendingPrompt(paneId);
    return pending && JSON.stringify([looksOf(paneId), pending.question, pending.choices]);
  };
  const tell = (paneId: string) => {
    if (['rests', 'ended'].includes(standing(paneId))) lentTo.delete(paneId);
    if (state.panes.findPane(paneId)) return void told.set(paneId, looksOf(paneId));
    told.delete(paneId);
    gone.delete(paneId);
  };
  const goneFrom = (missionId: string) => [...gone.values()].filter((pane) => pane.missionId === missionId);

  /** The mission whose maestro hears of the pane. */
  const hearerOf = (pane: Readonly<Pane>): string | null =>
    lentTo.get(pane.id) ?? (isExecutorOf(pane, pane.missionId) && pane.engine !== 'browser' ? pane.missionId : null);

  /** Whether it is the mission's own, or does for its maestro what the person has asked for. */
  const worksFor = (pane: Readonly<Pane>, missionId: string): boolean =>
    isExecutorOf(pane, missionId) || lentTo.get(pane.id) === missionId;

  const panesOf = (missionId: string) => store.snapshot.panes.filter((pane) => hearerOf(pane) === missionId);

  const standing = (paneId: string): Standing =>
    standingOf(
      state.panes.findPane(paneId)?.status,
      state.panes.hasNextPrompt(paneId) || (onTheWay.get(paneId) ?? 0) > 0,
    );

  const isForPerson = (paneId: string) => {
    const pane = state.panes.findPane(paneId);
    return (
      state.panes.pendingPrompt(paneId)?.kind === 'password' ||
      (pane !== undefined && isPersonsOwn(pane)) ||
      state.missions.awaitsUser(pane?.missionId)
    );
  };

  const isPaneNews = (paneId: string) =>
    isNews({
      standing: standing(paneId),
      isKnown: isKnown(paneId),
      isExpectedToRest: settled.has(paneId),
      isForPerson: isForPerson(paneId),
    });

  const asksNoMore = (paneId: string, missionId: string | null) => {
    const asked = missionId !== null && passedOn.get(missionId);
    if (!asked || !asked.delete(paneId) || asked.size > 0) return;
    const question = state.missions.withdrawQuestion(missionId);
    if (question !== null) withdrawn.set(missionId, question);
  };

  const checkouts = new CheckoutWatch({
    isAtWork: (missionId) => isOpen(state.missions.findMission(missionId)),
    settled(missionId) {
      freed.add(missionId);
      asksNoMore(CHECKOUT, missionId);
      state.maestros.heed(missionId);
    },
  });

  /** That the user's checkout is settled, and which question that has closed. */
  const takeFreed = (missionId: string): string[] => {
    if (!freed.delete(missionId)) return [];
    toAsk.delete(missionId);
    asksNoMore(CHECKOUT, missionId); // it may have asked too late
    return [FREED, ...takeWithdrawn(missionId)];
  };
  const takeWithdrawn = (missionId: string): string[] => {
    const question = withdrawn.get(missionId);
    if (!withdrawn.delete(missionId)) return [];
    return [
      `That is settled without an answer, so your question to the user is closed: "${question}" Ask again for whatever else it was about.`,
    ];
  };

  return {
    standing,
    worksFor,
    /** Those of which the mission's maestro hears. */
    panesOf,
    /** Whether the maestro has to hear of the pane as it is now. */
    isNews: isPaneNews,
    tell,
    /** Only where its words are shown: the maestro hears that a pane asks without them, too. */
    seesQuestion(paneId: string) {
      const question = questionOf(paneId);
      if (question) seenAsking.set(paneId, question);
    },
    /**
     * Whether it asks something that the maestro has not seen. The person may have answered what it knows of, also by the
     * words of the maestro before it.
     */
    asksUnseen(paneId: string): boolean {
      const question = questionOf(paneId);
      return question !== null && seenAsking.get(paneId) !== question;
    },
    /** Whether it is new that all of these rest. */
    isRestNews: (paneIds: readonly string[]) => told.get(keyOf(paneIds)) !== looksOfAll(paneIds),
    tellRest: (paneIds: readonly string[]) => void told.set(keyOf(paneIds), looksOfAll(paneIds)),

    /** Some programs make the calls of a model at the same time: a wait must not find the pane at rest before it begins. */
    async whileSending<T>(paneId: string, send: () => Promise<T>): Promise<T> {
      onTheWay.set(paneId, (onTheWay.get(paneId) ?? 0) + 1);
      try {
        return await send();
      } finally {
        onTheWay.set(paneId, (onTheWay.get(paneId) ?? 1) - 1);
      }
    },
    /** It has nothing to do yet, or has reported how its work ends. */
    settle: (paneId: string) => void settled.add(paneId),
    /** Before a prompt is sent: an agent may be done with it before the sending returns. */
    willWork(paneId: string, cardId?: string) {
      const pane = state.panes.findPane(paneId);
      if (settled.delete(paneId) || (pane && isPersonsOwn(pane))) tell(paneId);
      if (cardId) sentTo.set(cardId, paneId);
    },
    /** A prompt of the mission has its turn: what the pane has reported until now was about earlier work. */
    works(pane: Readonly<Pane>, missionId: string | null) {
      settled.delete(pane.id);
      if (missionId === null || !isPersonsOwn(pane)) return;
      lentTo.set(pane.id, missionId);
      state.maestros.heed(missionId); // it may be done with it already
    },
    wasSent: (cardId: string, paneId: string | null) => paneId !== null && sentTo.get(cardId) === paneId,

    /** A merge can't begin for the user's sake: the maestro hears when it can. */
    mergeWaits(missionId: string, settling: Settling) {
      const isAsked = passedOn.get(missionId)?.has(CHECKOUT) && state.missions.awaitsUser(missionId);
      if (!isAsked) toAsk.add(missionId);
      freed.delete(missionId);
      checkouts.begin(missionId, settling);
    },
    /** Whether it has tried to merge, and waits for what it has asked the user to do, also once they have said "later". */
    awaitsCheckout: (missionId: string): boolean =>
      checkouts.keepsMerge(missionId) && passedOn.get(missionId)?.has(CHECKOUT) === true,
    /** Whether it can merge now and has not heard of that. It need not come to rest first. */
    isFreed: (missionId: string): boolean => freed.has(missionId),
    /** For the result of whatever it calls; null when there is nothing to say. */
    takeFreed(missionId: string): string | null {
      const said = takeFreed(missionId);
      return said.length > 0 ? asAppMessage(said.join(' ')) : null;
    },
    merged(missionId: string) {
      checkouts.end(missionId);
      for (const missions of [toAsk, freed]) missions.delete(missionId);
      asksNoMore(CHECKOUT, missionId);
    },

    /** A new maestro has heard of nothing. */
    begin(missionId: string) {
      checkouts.goOn(missionId);
      for (const facts of [wokenFor, passedOn, withdrawn]) facts.delete(missionId);
      for (const { id } of goneFrom(missionId)) gone.delete(id);
      const ids = panesOf(missionId).map(({ id }) => id);
      for (const id of ids) {
        for (const facts of [told, settled, seenAsking]) facts.delete(id);
      }
      told.delete(keyOf(ids));
    },

    /** What has happened that a maestro at rest has not heard of, as its next prompt. Each thing wakes it once. */
    take(missionId: string): string | null {
      const panes = panesOf(missionId).filter(({ id }) => isPaneNews(id));
      const closed = goneFrom(missionId);
      const reports = state.inbox.inboxUnread(missionId);
      const before = wokenFor.get(missionId);
      const news = new Set([
        ...[...panes, ...closed].map(({ id }) => `${id} ${looksOf(id)}`),
        ...reports.map(({ id }) => id),
      ]);
      wokenFor.set(missionId, news);
      for (const { id } of closed) gone.delete(id);
      const isFree = takeFreed(missionId);
      const isHeard = [...news].every((one) => before?.has(one));
      if (isHeard && isFree.length === 0) return null;
      const happened = [
        ...panes.map(({ id, label }) => `${label} (${id}) ${HAPPENED[standing(id) as keyof typeof HAPPENED]}`),
        ...closed.map(({ id, label }) => `${label} (${id}) was closed`),
        ...(reports.length > 0 ? [`reports that wait for you: ${reports.length}`] : []),
      ];
      return asAppMessage(
        [
          ...(isHeard
            ? []
            : [`There is news: ${happened.join('; ')}. Call pane_wait_any for the details, and act on them.`]),
          ...isFree,
          ...takeWithdrawn(missionId),
          ...(state.missions.awaitsUser(missionId)
            ? [
                'Your question to the user is still open: do not repeat it, and end your turn when only its answer is missing.',
              ]
            : []),
        ].join(' '),
      );
    },

    /** The maestro has asked the person. What it knows a pane to ask, it passes on. */
    userAsked(missionId: string, { closes }: { closes: boolean }) {
      const asking = panesOf(missionId).filter(({ id }) => !closes && standing(id) === 'asks' && isKnown(id));
      const forMerge = !closes && toAsk.delete(missionId) ? [CHECKOUT] : [];
      passedOn.set(missionId, new Set([...asking.map(({ id }) => id), ...forMerge]));
      withdrawn.delete(missionId); // it asks anew
    },
    /** The maestro answers the pane itself, so its question to the person may be about something else. */
    willAnswer: (pane: Readonly<Pane>) => void passedOn.get(hearerOf(pane) ?? '')?.delete(pane.id),

    paneChanged(pane: Pane, previous: PaneStatus) {
      const { id, status } = pane;
      const missionId = hearerOf(pane);
      if (previous === 'waiting_for_input' && status !== previous) {
        settled.delete(id); // what it reported was about the time before the answer
        asksNoMore(id, missionId);
      }
      if (missionId !== null && standing(id) !== 'works') state.maestros.heed(missionId);
    },

    paneClosed(pane: Pane) {
      const { id } = pane;
      const missionId = hearerOf(pane);
      for (const facts of [told, settled, onTheWay, seenAsking, lentTo]) facts.delete(id);
      asksNoMore(id, missionId);
      if (missionId === null || !state.maestros.liveMaestro(missionId)) return;
      gone.set(id, { ...pane, missionId });
      state.maestros.heed(missionId);
    },

    /** Who has reported and then come to rest was heard of: what it does later is news again. */
    noteRest(missionId: string) {
      for (const { id } of panesOf(missionId)) if (standing(id) === 'rests' && settled.delete(id)) tell(id);
    },
  };
};
