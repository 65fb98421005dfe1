import { displayNameFor } from '@halvek/adapters/specs';
import type { ModelTier } from '@halvek/shared/domain/modelCatalog';
import { ChevronDown, SquareTerminal } from 'lucide-react';
import { Badge, MenuButton, MenuItem } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { useModelOptions } from '../../store/selectors.ts';
import { useText } from '../../texts.ts';
import { type NewPanePick, newPaneGroups } from './newPaneGroups.ts';

const TIER_TONE: Readonly<Record<ModelTier, string>> = {
  frontier: 'text-accent',
  standard: 'text-dim',
  fast: 'text-faint',
};

/** Looks for the installed programs when the menu is opened first; it fills while it is open. */
const detectClis = () => {
  const { clis, setClis } = useApp.getState();
  if (clis.length === 0) evu.app.detectClis().then(setClis, (error: unknown) => console.error(error));
};

/** The choice of the program and model for a new pane. */
export function NewPaneMenu({ onPick }: { onPick: (pick: NewPanePick) => void }) {
  const t = useText();
  const detected = useApp((state) => state.clis.length > 0);
  return (
    <MenuButton
      label={t('newPaneMenu.open')}
      icon={<ChevronDown className="icon icon-12" />}
      className="new-pane-toggle"
      loading={!detected}
      onOpen={detectClis}
      leadsAway
    >
      <Offers onPick={onPick} />
    </MenuButton>
  );
}

function Offers({ onPick }: { onPick: (pick: NewPanePick) => void }) {
  const t = useText();
  const clis = useApp((state) => state.clis);
  const setScreen = useApp((state) => state.setScreen);
  const groups = newPaneGroups(clis, useModelOptions());
  return (
    <>
      <p className="label menu-label">{t('newPaneMenu.title')}</p>
      {clis.length === 0 && <p className="menu-label text-dim">{t('newPaneMenu.detecting')}</p>}
      {clis.length > 0 && groups.length === 0 && <p className="menu-label text-dim">{t('newPaneMenu.noClis')}</p>}
      {groups.map(({ adapter, models, defaultModel }) => (
        <div key={adapter} role="group" aria-label={displayNameFor(adapter)}>
          <p className="menu-label text-ink">{displayNameFor(adapter)}</p>
          {models.map(({ id, label, tier }) => (
            <MenuItem key={id} onClick={() => onPick({ adapter, model: id })}>
              <span className="flex min-w-0 flex-1 items-center gap-2">
                <span className="truncate">{label}</span>
                {id === defaultModel && <Badge>{t('newPaneMenu.default')}</Badge>}
              </span>
              <span className={TIER_TONE[tier]}>{t(`newPaneMenu.tier.${tier}`)}</span>
            </MenuItem>
          ))}
        </div>
      ))}
      <div className="menu-line" role="separator" />
      <MenuItem onClick={() => onPick({ adapter: 'shell' })}>
        <SquareTerminal className="icon" />
        {t('newPaneMenu.shell')}
      </MenuItem>
      <MenuItem onClick={() => setScreen('settings')}>{t('newPaneMenu.manage')}</MenuItem>
    </>
  );
}
