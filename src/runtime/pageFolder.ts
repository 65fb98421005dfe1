import { createRequire } from 'node:module';

/**
 * Gives the functions of a folder as texts to run in pages. Such folders are called `page`: they know the types of the
 * browser, which no other file here may see. Therefore their files are loaded, not imported, and each function must not
 * use anything outside of itself but what it is handed.
 */
export const pageFolder = (folder: URL) => {
  const load = createRequire(folder);
  const pageFunction = (file: string, name = file): string => `(${String(load(`./${file}.ts`)[name])})`;
  return {
    pageFunction,
    /** A call with plain values. */
    pageCall: (file: string, name: string, ...values: unknown[]): string =>
      `${pageFunction(file, name)}(${values.map((value) => JSON.stringify(value)).join()})`,
  };
};
