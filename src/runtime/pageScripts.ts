import { pageFolder } from './pageFolder.ts';

export const { pageFunction, pageCall } = pageFolder(new URL('page/', import.meta.url));
