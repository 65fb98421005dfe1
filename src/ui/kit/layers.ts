/** The open menus and dialogs, the topmost last: Escape belongs to that one alone. */
const layers: object[] = [];

export const openLayer = (layer: object): (() => void) => {
  layers.push(layer);
  return () => void layers.splice(layers.indexOf(layer), 1);
};

export const isTopLayer = (layer: object): boolean => layers.at(-1) === layer;
