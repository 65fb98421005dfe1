import type { PageCalls } from './page/contract.ts';
import { pageFolder } from './pageFolder.ts';

export const { pageFunction, pageCall } = pageFolder<PageCalls>(new URL('page/', import.meta.url));
