import type { Squad } from '@halvek/shared/domain/squad';
import { useState } from 'react';
import { ExtensionTile, ExtensionTiles, InstalledBadge, ListPage } from '../extensions/parts.tsx';
import { Tabs, TierBadge } from '../kit/index.ts';
import { useApp } from '../store/app.ts';
import { mergeSquads } from '../store/selectors.ts';
import { useText } from './texts.ts';

const TABS = ['squads', 'skills', 'recipes'] as const;

interface Item {
  id: string;
  name: string;
  eyebrow: string;
  description: string;
  tier: Squad['tier'];
  /** It is only announced. */
  isMissing?: boolean;
}

/** The catalogue's squads, skills and recipes. What there is came with the app, so there is nothing to install. */
export function Marketplace() {
  const t = useText();
  const catalog = useApp((state) => state.catalog);
  const customSquads = useApp((state) => state.customSquads);
  const [tab, setTab] = useState<(typeof TABS)[number]>('squads');

  const items: Record<typeof tab, Item[]> = {
    squads: mergeSquads(catalog, customSquads).map((squad) => ({ ...squad, eyebrow: squad.outcome })),
    skills: (catalog?.skills ?? []).map(({ source, ...skill }) => ({
      ...skill,
      eyebrow: t(`marketplace.source.${source}`),
      tier: source === 'marketplace' ? 'pro' : 'free',
      isMissing: source === 'marketplace',
    })),
    recipes: (catalog?.recipes ?? []).map(({ id, taskType, agentId, notes }) => ({
      id,
      name: taskType,
      eyebrow: agentId,
      description: notes,
      tier: 'free',
    })),
  };

  return (
    <ListPage title={t('marketplace.title')} subtitle={t('marketplace.subtitle')}>
      <Tabs
        label={t('marketplace.title')}
        options={TABS.map((value) => ({ value, label: t(`marketplace.${value}`) }))}
        value={tab}
        onChange={setTab}
      />
      <ExtensionTiles>
        {items[tab].map(({ id, name, eyebrow, description, tier, isMissing }) => (
          <ExtensionTile key={id} foot={!isMissing && <InstalledBadge>{t('marketplace.installed')}</InstalledBadge>}>
            <div aria-hidden className="bg-base rounded-6 mb-1 flex justify-center gap-2 py-3">
              <i className="bg-hover rounded-4 h-8 w-6" />
              <i className="bg-accent/15 border-accent rounded-4 h-8 w-6 border" />
              <i className="bg-hover rounded-4 h-8 w-6" />
            </div>
            <div className="row min-h-5">
              <span className="dim text-11 cut grow" title={eyebrow}>
                {eyebrow}
              </span>
              <TierBadge tier={tier} />
            </div>
            <h2 className="capitalize wrap-anywhere">{name}</h2>
            <p className="wrap-anywhere">{description}</p>
          </ExtensionTile>
        ))}
      </ExtensionTiles>
    </ListPage>
  );
}
