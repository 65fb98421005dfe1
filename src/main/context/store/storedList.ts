import { parseStored } from '../../state/repository/rows.ts';

/** The list in a cell of JSON; empty when it holds none. */
export const storedList = <Item>(json: unknown): Item[] => {
  const list = parseStored(json);
  return Array.isArray(list) ? list : [];
};
