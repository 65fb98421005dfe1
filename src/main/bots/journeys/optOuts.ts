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

/** The person has allowed one address of a company again. It ends once they want no letters to that company anew. */
const exceptionTo = (companyHash: string, key: string) =>
  `${companyHash} ${hashJourneyKey(mailAddressIn(key)[0] ?? key)}`;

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
export const optOutKey = (entity: BotJourneyEntity, board: readonly BotJourneyEntity[]): string => {
  const [address] = mailAddressIn(entity.key);
  return address && address !== entity.key && ownAddresses(entity, board).includes(address) ? address : entity.key;
};

/** A person's word, whichever bot has heard it: it holds for all that any of them does, and only the person lifts it. */
export class OptOuts {
  readonly #state: Pick<AppState, 'botJourneys' | 'bots'>;

  constructor(state: Pick<AppState, 'botJourneys' | 'bots'>) {
    this.#state = state;
  }

  all() {
    const { botJourneys } = this.#state;
    const hashes = new Set(this.#rows().flatMap((id) => botJourneys.getBotJourney(id)?.suppressed ?? []));
    const has = (key: string) =>
      hashesOf(key).some((hash) => hashes.has(hash)) ||
      companyHashesOf(key).some((hash) => hashes.has(hash) && !hashes.has(exceptionTo(hash, key)));
    /** Whether a card of this board is theirs. */
    const holdsOn = (board: () => readonly BotJourneyEntity[]) => {
      const ownAddressesOf = ownAddressesOn(board);
      return (entity: BotJourneyEntity) =>
        has(entity.key) || (mailAddresses(entity).some(has) && ownAddressesOf(entity).some(has));
    };
    return { size: hashes.size, has, holdsOn };
  }

  /** For what no board keeps. However many there are: whoever is left out would be contacted again. */
  add(keys: readonly string[]): void {
    const { bots, botJourneys } = this.#state;
    const row = botJourneys.getBotJourney(BOT_OPT_OUTS_ID) ?? emptyBotJourney(BOT_OPT_OUTS_ID, '', Date.now());
    const companies = keys.flatMap(companyIn).map(everybodyAt).map(hashJourneyKey);
    const noted = keys.map((key) => hashJourneyKey(mailAddressIn(key)[0] ?? key));
    const kept = row.suppressed.filter((hash) => !companies.some((company) => hash.startsWith(`${company} `)));
    const suppressed = [...new Set([...kept, ...noted, ...companies])];
    if (suppressed.length === row.suppressed.length && kept.length === suppressed.length) return;
    botJourneys.putBotJourney({ ...row, suppressed, updatedAt: Date.now() });
    for (const { id: scheduleId } of bots.listBotSchedules())
      bots.pushBotEvent({ type: 'journey.updated', scheduleId });
  }

  addAddresses(entity: BotJourneyEntity): void {
    const board = this.#state.botJourneys.listBotJourneyEntities(entity.scheduleId);
    const noted = [entity.key, ...mailAddressIn(entity.key)]; // on its board
    const addresses = ownAddresses(entity, board).filter((address) => !noted.includes(address));
    if (addresses.length > 0) this.add(addresses);
  }

  /** The cards on which one of these keys stands as the person's own, and the keys that stand on none. */
  find(keys: readonly string[]) {
    const wanted = new Set(keys.flatMap(hashesOf));
    const found = new Set<string>();
    const hashesFor = (key: string) => [...hashesOf(key), ...companyHashesOf(key)];
    const isWanted = (key: string) => hashesFor(key).some((hash) => wanted.has(hash));
    const cards = this.#boards().flatMap((board) => {
      const ownAddressesOf = ownAddressesOn(() => board);
      return board.filter((entity) => {
        const own = [entity.key, ...ownAddressesOf(entity)].filter(isWanted);
        for (const hash of own.flatMap(hashesFor)) found.add(hash);
        return own.length > 0;
      });
    });
    return { cards, missing: keys.filter((key) => !hashesOf(key).some((hash) => found.has(hash))) };
  }

  /**
   * The person has said that they may be contacted again. It holds on every board, as the opt-out did. Returns all keys that
   * are theirs on a card.
   */
  lift(hashes: ReadonlySet<string>): string[] {
    const { bots, botJourneys } = this.#state;
    if (hashes.size === 0) return [];
    const lifted = new Set(hashes);
    const optedOut = this.all();
    const cards = this.#boards().flatMap((board) => {
      const ownAddressesOf = ownAddressesOn(() => board);
      const isOptedOut = optedOut.holdsOn(() => board);
      return board.map((entity) => ({ entity, own: [entity.key, ...ownAddressesOf(entity)], isOptedOut }));
    });
    const isMeant = ({ own }: { own: string[] }) => own.some((key) => lifted.has(hashJourneyKey(key)));
    const noteOwn = ({ own }: { own: string[] }) => own.forEach((key) => lifted.add(hashJourneyKey(key)));
    // One board may know them by their profile, and another one only by the e-mail address that stands on that card.
    cards.filter(isMeant).forEach(noteOwn);
    const theirs = cards.filter(isMeant);
    theirs.forEach(noteOwn);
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
      const suppressed = row?.suppressed.filter((hash) => !lifted.has(hash)) ?? [];
      if (row && suppressed.length < row.suppressed.length) botJourneys.putBotJourney({ ...row, suppressed });
    }
    return theirs.flatMap(({ own }) => own);
  }

  liftKeys(keys: readonly string[]): void {
    const allowed = [...keys, ...this.lift(new Set(keys.flatMap(hashesOf)))];
    const row = this.#state.botJourneys.getBotJourney(BOT_OPT_OUTS_ID);
    const exceptions = allowed.flatMap((key) =>
      companyHashesOf(key).flatMap((hash) => (row?.suppressed.includes(hash) ? exceptionTo(hash, key) : [])),
    );
    if (!row || exceptions.length === 0) return;
    this.#state.botJourneys.putBotJourney({ ...row, suppressed: [...new Set([...row.suppressed, ...exceptions])] });
  }

  #boards(): BotJourneyEntity[][] {
    const { bots, botJourneys } = this.#state;
    return bots.listBotSchedules().map(({ id }) => botJourneys.listBotJourneyEntities(id));
  }

  /** Of the boards, and of what none keeps: once, each bot had a row of its own for that. */
  #rows(): string[] {
    const { bots } = this.#state;
    return [BOT_OPT_OUTS_ID, ...[...bots.listBots(), ...bots.listBotSchedules()].map(({ id }) => id)];
  }
}
