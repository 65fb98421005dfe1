import { Choice } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { useText } from '../../texts.ts';
import { type GridLayout, layoutNamed, LAYOUTS } from './layout.ts';

const options = LAYOUTS.map((layout) => ({ value: layout, label: layout }));

/** How many panes stand side by side. */
export function GridLayoutPicker() {
  const t = useText();
  const current = useApp((state) => layoutNamed(state.gridLayout));
  const pick = (gridLayout: GridLayout) => {
    useApp.getState().setGridLayout(gridLayout);
    evu.settings.set({ gridLayout }).catch(() => {}); // it then counts until the end
  };
  return (
    <Choice
      label={t('grid.layout')}
      options={options}
      value={current}
      onChange={pick}
      onMouseDown={(event) => event.preventDefault()} // the keyboard stays in the terminal, or in the page
      className="layout-picker"
    />
  );
}
