import { pageFolder } from '../../runtime/pageFolder.ts';
import type { PageCalls } from './page/contract.ts';

export const { pageFunction, pageCall } = pageFolder<PageCalls>(new URL('page/', import.meta.url));
