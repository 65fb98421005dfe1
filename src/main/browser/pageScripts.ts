import { DRAWN_PAGE } from '../../runtime/hands.ts';
import { pageFolder } from '../../runtime/pageFolder.ts';
import type { PageCalls } from './page/contract.ts';

export const { pageFunction, pageCall } = pageFolder<PageCalls>(new URL('page/', import.meta.url));

/** What the functions of `page/clickables.ts` begin with. */
export const CLICKABLES = `${DRAWN_PAGE}, ${pageFunction('clickables', 'listClickables')}`;
