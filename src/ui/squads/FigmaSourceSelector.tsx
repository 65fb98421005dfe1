import type { FigmaMode, FigmaSource } from '@halvek/shared/domain/integrations';
import { Plus } from 'lucide-react';
import { type TextKey, useText } from '../texts.ts';
import { Chip } from './Chip.tsx';
import { Group } from './Group.tsx';

/** Names a source that has no name of its own. */
const FIGMA_MODE_KEY = {
  token: 'settings.figma.modeToken',
  desktop: 'settings.figma.modeDesktop',
  remote: 'settings.figma.modeRemote',
} as const satisfies Record<FigmaMode, TextKey>;

interface FigmaSourceSelectorProps {
  sources: readonly FigmaSource[]; // of the mission's project
  chosen: readonly string[];
  onToggle: (sourceId: string) => void;
  onConnect: () => void;
}

/** The designs that the mission's agents may read. */
export function FigmaSourceSelector({ sources, chosen, onToggle, onConnect }: FigmaSourceSelectorProps) {
  const t = useText();
  if (sources.length === 0) {
    return (
      <div>
        <button type="button" className="chip" onClick={onConnect}>
          <Plus className="icon icon-12" />
          {t('squads.figmaConnect')}
        </button>
      </div>
    );
  }
  return (
    <Group label={t('squads.figmaSection')} hint={t('squads.figmaSectionHint')}>
      <div className="chips">
        {sources.map(({ id, name, mode }) => (
          <Chip key={id} on={chosen.includes(id)} onClick={() => onToggle(id)}>
            {name || t(FIGMA_MODE_KEY[mode])}
          </Chip>
        ))}
      </div>
    </Group>
  );
}
