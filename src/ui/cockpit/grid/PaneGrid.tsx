import { closestCenter, DndContext, type DragEndEvent, PointerSensor, useSensor, useSensors } from '@dnd-kit/core';
import { rectSortingStrategy, SortableContext } from '@dnd-kit/sortable';
import { useState } from 'react';
import { useApp } from '../../store/app.ts';
import { useSuspendNativeViews } from '../../store/nativeViews.ts';
import { useGridPanes } from '../../store/selectors.ts';
import { EmptyGrid } from './EmptyGrid.tsx';
import { GridLayoutPicker } from './GridLayoutPicker.tsx';
import { arrange, layoutNamed } from './layout.ts';
import { SortablePane } from './SortablePane.tsx';

/** The panes of the mission, or the free ones. */
export function PaneGrid() {
  const workspaceId = useApp((state) => state.activeWorkspaceId);
  const missionId = useApp((state) => state.activeMissionId);
  const layout = useApp((state) => layoutNamed(state.gridLayout));
  const maximizedId = useApp((state) => state.maximizedPaneId);
  const panes = useGridPanes(workspaceId, missionId);
  const maximized = panes.find(({ id }) => id === maximizedId);

  const [isDragging, setDragging] = useState(false);
  useSuspendNativeViews(isDragging);
  // The pointer alone: the library's keyboard sensor takes the blanks that are typed into a pane's fields.
  const sensors = useSensors(useSensor(PointerSensor, { activationConstraint: { distance: 6 } }));
  const drop = ({ active, over }: DragEndEvent) => {
    setDragging(false);
    if (over) useApp.getState().reorderPanes(String(active.id), String(over.id));
  };

  if (panes.length === 0) return <EmptyGrid />;
  // A maximised pane stays at its place in the tree, and so keeps what is being written in it.
  const shown = maximized ? [maximized] : panes;
  const { columns, scrolls } = arrange(layout, shown.length);
  return (
    <>
      {!maximized && <GridLayoutPicker />}
      <DndContext
        sensors={sensors}
        collisionDetection={closestCenter}
        onDragStart={() => setDragging(true)}
        onDragCancel={() => setDragging(false)}
        onDragEnd={drop}
      >
        <SortableContext items={shown} strategy={rectSortingStrategy} disabled={Boolean(maximized)}>
          <div
            className={`pane-grid ${scrolls && !maximized ? 'is-scrolling' : ''}`}
            style={{ '--columns': columns }}
            data-tour="pane-grid"
          >
            {shown.map((pane) => (
              <SortablePane key={pane.id} pane={pane} />
            ))}
          </div>
        </SortableContext>
      </DndContext>
    </>
  );
}
