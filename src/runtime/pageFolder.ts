import { createRequire } from 'node:module';

type PlainCalls<Names extends PropertyKey> = Record<Names, (...values: never[]) => unknown>;

/**
 * Gives the functions of a folder as texts to run in pages. Such folders are called `page`: they know the types of the
 * browser, which no other file here may see. Therefore their files are loaded, not imported, and each function must not
 * use anything outside of itself but what it is handed. `Calls`, in the folder's `contract.ts`, has the types of those
 * that are called with plain values.
 */
export const pageFolder = <Calls extends PlainCalls<keyof Calls> = PlainCalls<never>>(folder: URL) => {
  const load = createRequire(folder);
  const pageFunction = (file: string, name = file): string => {
    const found: unknown = load(`./${file}.ts`)[name];
    if (typeof found !== 'function') throw new Error(`${file}.ts in ${folder.pathname} has no function "${name}".`);
    return `(${String(found)})`;
  };
  return {
    pageFunction,
    pageCall: <Name extends keyof Calls & string>(
      file: string,
      name: Name,
      ...values: Parameters<Calls[Name]>
    ): string => `${pageFunction(file, name)}(${values.map((value) => JSON.stringify(value)).join()})`,
  };
};
