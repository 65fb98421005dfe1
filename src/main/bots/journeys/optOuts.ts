/** Who has asked not to be contacted. */
import { BOT_OPT_OUTS_ID, type BotJourneyEntity, emptyBotJourney } from '@halvek/shared/domain/bot/journey';
import { writeChanges } from '@halvek/shared/domain/bot/journeyChange';
import type { AppState } from '../../state/index.ts';
import { asTheirs } from './corrections.ts';
import { hashJourneyKey, normalizeJourneyKey } from './keys.ts';
import { appendEvent, withStatus } from './timeline.ts';

/** As boards store it. Never twice on the same text: that may cut off more of an address. */
export const asKey = (raw: string): string => normalizeJourneyKey(raw) ?? raw;

/** Also of one that is written "Ana Reis <ana@site.com>", as lists and mail programs do. */
const mailAddressIn = (text: string): string[] =>
  /^(?:[^<>]*<)?(?:mailto:)?([^\s@<>]+@[^\s@<>]+)>?$/i.exec(text.trim())?.slice(1) ?? [];

/** "acme.com" or "@acme.com": whoever wants no letters to a company means everybody who has an address there. */
export const companyIn = (key: string): string[] =>
  /^(?:\*?@)?((?:[\p{L}\p{N}-]+\.)+\p{L}{2,})$/u.exec(key)?.slice(1) ?? [];
const everybodyAt = (company: string) => `*@${company}`;

/** Of "ana@uk.acme.com": "uk.acme.com" and "acme.com". */
const companiesOf = (address: string): string[] => {
  const labels = address.slice(address.lastIndexOf('@') + 1).split('.');
  return labels.slice(1).map((_, at) => labels.slice(at).join('.'));
};

/** The hashes under which this key itself is noted. */
const hashesOf = (key: string): string[] =>
  [...new Set([key, ...mailAddressIn(key), ...companyIn(key).map(everybodyAt)])].map(hashJourneyKey);

/** Those under which everybody at their company is noted. */
const companyHashesOf = (key: string): string[] =>
  mailAddressIn(key).flatMap(companiesOf).map(everybodyAt).map(hashJourneyKey);

const hashesFor = (key: string): string[] => [...hashesOf(key), ...companyHashesOf(key)];

/**
 * The person has allowed this key again, though its company, or an address on its card, stays closed. It ends once the user
 * is told anew that those want no letters.
 */
const exceptionTo = (hash: string, key: string) => `${hash} ${hashJourneyKey(mailAddressIn(key)[0] ?? key)}`;
const isAbout = (hashes: ReadonlySet<string>) => (entry: string) => hashes.has(entry.split(' ')[0]!);

const mailAddresses = ({ key, fields }: BotJourneyEntity): string[] =>
  [key, ...Object.values(fields)].flatMap(mailAddressIn).map(asKey);

/**
 * A person has one card on a board, perhaps under the address of a profile, but the newsletter goes to their e-mail
 * address. One that other cards have too is not theirs: it is who recommended them, or the colleague who looks after them.
 */
const ownAddressesOn = (board: () => readonly BotJourneyEntity[]) => {
  let holders: Map<string, number> | undefined;
  const countHolders = () => {
    const counts = new Map<string, number>();
    for (const entity of board())
      for (const key of new Set([entity.key, ...mailAddresses(entity)])) counts.set(key, (counts.get(key) ?? 0) + 1);
    return counts;
  };
  return (entity: BotJourneyEntity): string[] =>
    mailAddresses(entity).filter((address) => (holders ??= countHolders()).get(address) === 1);
};

/** For a card that may not be stored yet as it is now. */
const ownAddresses = (entity: BotJourneyEntity, board: readonly BotJourneyEntity[]): string[] =>
  ownAddressesOn(() => [...board.filter(({ id }) => id !== entity.id), entity])(entity);

/** Under which a card's opt-out is noted: without the name before its address, unless another card shares that. */
const nameOf = ({ key }: BotJourneyEntity, own: readonly string[]): string =>
  mailAddressIn(key).find((address) => own.includes(address)) ?? key;
export const optOutKey = (entity: BotJourneyEntity, board: readonly BotJourneyEntity[]): string =>
  nameOf(entity, ownAddresses(entity, board));

/** A person's word, whichever bot has heard it: it holds for all that any of them does, and only the person lifts it. */
export class OptOuts {
  readonly #state: Pick<AppState, 'botJourneys' | 'bots'>;

  constructor(state: Pick<AppState, 'botJourneys' | 'bots'>) {
    this.#state = state;
  }

  all() {
    const { botJourneys } = this.#state;
    const hashes = new Set(this.#rows().flatMap((id) => botJourneys.getBotJourney(id)?.suppressed ?? []));
    const holds = (key: string, allowed: string[]) =>
      hashesFor(key).some((hash) => hashes.has(hash) && !allowed.some((one) => hashes.has(exceptionTo(hash, one))));
    const has = (key: string) => holds(key, [key]);
    /** Whether a card of this board is theirs. */
    const holdsOn = (board: () => readonly BotJourneyEntity[]) => {
      const ownAddressesOf = ownAddressesOn(board);
      return (entity: BotJourneyEntity) => {
        const isClosed = (address: string) => holds(address, [address, entity.key]);
        return has(entity.key) || (mailAddresses(entity).some(isClosed) && ownAddressesOf(entity).some(isClosed));
      };
    };
    return { size: hashes.size, hashes, has, holdsOn };
  }

  /** For what no board keeps. However many there are: whoever is left out would be contacted again. */
  add(keys: readonly string[]): void {
    const names = keys.flatMap((key) => [mailAddressIn(key)[0] ?? key, ...companyIn(key).map(everybodyAt)]);
    const noted = new Set(names.map(hashJourneyKey));
    this.#change((entries) => [...entries.filter((entry) => !isAbout(noted)(entry)), ...noted]);
  }

  /** Not those that the card had while it was opted out: the person may have allowed one since. */
  addAddresses(entity: BotJourneyEntity, before: BotJourneyEntity): void {
    const board = this.#state.botJourneys.listBotJourneyEntities(entity.scheduleId);
    const noted = [entity.key, ...mailAddressIn(entity.key)]; // on its board
    if (before.status === 'opted_out') noted.push(...mailAddresses(before));
    const addresses = ownAddresses(entity, board).filter((address) => !noted.includes(address));
    if (addresses.length > 0) this.#change((entries) => [...entries, ...addresses.map(hashJourneyKey)]);
  }

  /** The cards on which one of these keys stands as the person's own, and the keys that stand on none. */
  find(keys: readonly string[]) {
    const wanted = new Set(keys.flatMap(hashesOf));
    const found = new Set<string>();
    const isWanted = (key: string) => hashesFor(key).some((hash) => wanted.has(hash));
    const cards = this.#cards().flatMap(({ entity, own }) => {
      const theirs = own.filter(isWanted);
      for (const hash of theirs.flatMap(hashesFor)) found.add(hash);
      return theirs.length > 0 ? [entity] : [];
    });
    return { cards, missing: keys.filter((key) => !hashesOf(key).some((hash) => found.has(hash))) };
  }

  /**
   * The person has said that they may be contacted again. It holds on every board, as the opt-out did, and for nothing that
   * somebody else has said. Returns their cards.
   */
  lift(hashes: ReadonlySet<string>) {
    const { bots, botJourneys } = this.#state;
    if (hashes.size === 0) return [];
    const cards = this.#cards();
    const meant = cards.filter(({ names }) => names.some((name) => hashes.has(hashJourneyKey(name))));
    // One board may know them by their profile, and another one only by the e-mail address that stands on that card.
    const names = new Set(meant.flatMap((card) => card.names));
    const theirs = cards.filter(({ name }) => names.has(name));
    const saidByOthers = new Set(cards.flatMap(({ name, said }) => (names.has(name) ? [] : said)));
    const open = [...names, ...theirs.flatMap(({ said }) => said)].filter((key) => !saidByOthers.has(key));
    const lifted = new Set([
      ...hashes,
      ...theirs.flatMap(({ entity }) => hashesOf(entity.key)),
      ...open.map(hashJourneyKey),
    ]);
    for (const { entity, isOptedOut } of theirs) {
      const isOwn = entity.status === 'opted_out';
      if (!isOwn && !isOptedOut(entity)) continue;
      const after = isOwn ? withStatus(entity, 'active', 'user') : entity; // else it has only shown as opted out
      const words = writeChanges({ kind: 'status', from: 'opted_out', to: after.status });
      const card = asTheirs({ ...entity, status: 'opted_out' }, after);
      botJourneys.putBotJourneyEntity(appendEvent(card, 0, 'status', words));
      bots.pushBotEvent({ type: 'journey.updated', scheduleId: entity.scheduleId });
    }
    for (const id of this.#rows()) {
      const row = botJourneys.getBotJourney(id);
      const suppressed = row?.suppressed.filter((entry) => !isAbout(lifted)(entry)) ?? [];
      if (row && suppressed.length < row.suppressed.length) botJourneys.putBotJourney({ ...row, suppressed });
    }
    return theirs;
  }

  liftKeys(keys: readonly string[]): void {
    const theirs = this.lift(new Set(keys.flatMap(hashesOf)));
    const allowed = [...keys, ...theirs.flatMap(({ names }) => names)];
    const exceptions = [
      ...allowed.flatMap((key) => companyHashesOf(key).map((hash) => exceptionTo(hash, key))),
      ...theirs.flatMap(({ entity, own }) => own.flatMap(hashesFor).map((hash) => exceptionTo(hash, entity.key))),
    ].filter(isAbout(this.all().hashes));
    this.#change((entries) => [...entries, ...exceptions]); // also tells every board
  }

  #change(change: (entries: string[]) => string[]): void {
    const { bots, botJourneys } = this.#state;
    const row = botJourneys.getBotJourney(BOT_OPT_OUTS_ID) ?? emptyBotJourney(BOT_OPT_OUTS_ID, '', Date.now());
    const suppressed = [...new Set(change(row.suppressed))];
    botJourneys.putBotJourney({ ...row, suppressed, updatedAt: Date.now() });
    for (const { id: scheduleId } of bots.listBotSchedules())
      bots.pushBotEvent({ type: 'journey.updated', scheduleId });
  }

  #cards() {
    const { bots, botJourneys } = this.#state;
    const optedOut = this.all();
    return bots.listBotSchedules().flatMap(({ id }) => {
      const board = botJourneys.listBotJourneyEntities(id);
      const ownAddressesOf = ownAddressesOn(() => board);
      const isOptedOut = optedOut.holdsOn(() => board);
      return board.map((entity) => {
        const own = [entity.key, ...ownAddressesOf(entity)];
        const name = nameOf(entity, own);
        // Whoever is kept under an e-mail address answers to that only: another one on the card may be anybody's.
        const names = /^[^/@]+@/.test(name) ? [name] : own;
        return { entity, own, name, names, said: entity.status === 'opted_out' ? own : [], isOptedOut };
      });
    });
  }

  /** Of the boards, and of what none keeps: once, each bot had a row of its own for that. */
  #rows(): string[] {
    const { bots } = this.#state;
    return [BOT_OPT_OUTS_ID, ...[...bots.listBots(), ...bots.listBotSchedules()].map(({ id }) => id)];
  }
}
