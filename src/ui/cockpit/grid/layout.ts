/** The grid's layouts, by name. */
const SHAPES = {
  '1x1': { columns: 1, rows: 1 },
  '2x1': { columns: 2, rows: 1 },
  '2x2': { columns: 2, rows: 2 },
  '3x2': { columns: 3, rows: 2 },
  '3x3': { columns: 3, rows: 3 },
} as const;
export type GridLayout = keyof typeof SHAPES;
export const LAYOUTS = Object.keys(SHAPES) as GridLayout[];

export const layoutNamed = (name: string): GridLayout => LAYOUTS.find((layout) => layout === name) ?? '2x2';

/** How `count` panes lie. Only more of them than the layout has room for make the grid scroll. */
export const arrange = (layout: GridLayout, count: number): { columns: number; scrolls: boolean } => {
  const shape = SHAPES[layout];
  const columns = Math.min(shape.columns, count);
  return { columns, scrolls: Math.ceil(count / columns) > shape.rows };
};
