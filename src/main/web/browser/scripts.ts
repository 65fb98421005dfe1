/** The functions of `page/` as texts to run in a page. */
import {
  WEB_CREDENTIAL_AUTOCOMPLETE,
  WEB_CREDENTIAL_WORD,
  webPlainText,
} from '@halvek/shared/domain/web/credentialText';
import { MAX_WEB_ELEMENT_NAME, MAX_WEB_ELEMENTS, MAX_WEB_SCAN_ELEMENTS } from '@halvek/shared/domain/web/page';
import { pageFolder } from '../../../runtime/pageFolder.ts';
import { DRAWN_PAGE, HANDS_WORLD } from '../../../runtime/hands.ts';
import { PASSING, PAYING, PRICES } from '../elementWindows.ts';
import type { PreludeConfig, Steps } from '../page/contract.ts';

/** Shares the page's document, but neither side sees the other's variables; `evuHands` is there, too. */
export const WEB_ELEMENTS_WORLD = HANDS_WORLD;

const { pageFunction } = pageFolder(new URL('../page/', import.meta.url));

const config: PreludeConfig = {
  credentialWord: WEB_CREDENTIAL_WORD.source,
  credentialAutocomplete: WEB_CREDENTIAL_AUTOCOMPLETE.source,
  nameMax: MAX_WEB_ELEMENT_NAME,
  passing: PASSING.source,
  prices: PRICES.source,
  paying: PAYING.source,
};

/** An expression whose value is the `Prelude` of `page/pictures.ts`. It remembers answers: evaluate it anew each time. */
export const webPagePrelude = (): string =>
  `${pageFunction('pictures')}(${pageFunction('captions')}(${pageFunction('surroundings')}(${pageFunction('visibility')}(${pageFunction('clickable')}(${pageFunction('elements')}(${JSON.stringify(config)}, ${String(webPlainText)}, ${DRAWN_PAGE}))))))`;

/** Far more than a bot is given at once: what an act has changed can stand at the end of a long page. */
const MAX_READ = 100_000;
export const WITHHELD_BOX = '[a box the user types into — contents withheld by Halvek Evu]';
export const readScript = (): string =>
  `${pageFunction('text')}(${webPagePrelude()}, ${MAX_READ}, ${JSON.stringify(WITHHELD_BOX)})`;

/** A function that is given the prelude, see `page/months.ts`. */
export const WEB_PAGE_MONTHS = pageFunction('months');

export const scanScript = (gallery = 0, places = false): string =>
  `((page) => ${pageFunction('scan')}(page, ${WEB_PAGE_MONTHS}(page), ${MAX_WEB_SCAN_ELEMENTS}, ${MAX_WEB_ELEMENTS}, ${gallery}, ${places}))(${webPagePrelude()})`;

export const pressedScript = (index: number | null, choice: string | null): string =>
  `((page) => ${pageFunction('pressed')}(page, ${WEB_PAGE_MONTHS}(page), ${index}, ${JSON.stringify(choice)}))(${webPagePrelude()})`;

export const stepScript = <Name extends keyof Steps>(name: Name, ...values: Parameters<Steps[Name]>): string =>
  `${pageFunction('steps')}(${webPagePrelude()}).${name}(...${JSON.stringify(values)})`;
