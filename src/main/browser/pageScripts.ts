import { createRequire } from 'node:module';

const load = createRequire(import.meta.url);

/**
 * The code of a function in `page/`. Those run in web pages and know the types of the browser, which no other file here
 * may see: therefore they are loaded, not imported, and must not use anything outside of themselves.
 */
export const pageFunction = (file: string, name: string): string => `(${String(load(`./page/${file}.ts`)[name])})`;

/** A call of such a function with plain values, to be run in a page. */
export const pageCall = (file: string, name: string, ...values: unknown[]): string =>
  `${pageFunction(file, name)}(${values.map((value) => JSON.stringify(value)).join()})`;
