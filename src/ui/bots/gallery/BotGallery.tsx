import type { Bot } from '@halvek/shared/domain/bot/bot';
import { isFoundBy } from '@halvek/shared/values';
import { Copy, Ellipsis, Pencil, Plus, Search, Trash2 } from 'lucide-react';
import { useState } from 'react';
import {
  Button,
  IconButton,
  LoadFailure,
  MenuButton,
  MenuItem,
  PageHead,
  Problem,
  SearchField,
  Skeleton,
  Tabs,
  useAction,
} from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { botRole, botSpecialty } from '../profile.ts';
import { openBuilder, type RoleFilter, useBots } from '../store/bots.ts';
import type { RosterState } from '../store/roster.ts';
import { openBotChat } from '../store/threads.ts';
import { TeachEntryButton } from '../teach/TeachEntryButton.tsx';
import { useText } from '../texts.ts';
import { BotCard } from './BotCard.tsx';
import { DeleteBotDialog } from './DeleteBotDialog.tsx';
import { duplicateBot } from './templates.ts';

const FILTERS = ['all', 'coordinator', 'specialist'] as const;

const filterBots = (bots: readonly Bot[], filter: RoleFilter, query = ''): Bot[] =>
  bots.filter(
    (bot) =>
      (filter === 'all' || filter === botRole(bot)) &&
      isFoundBy(query, [bot.name, botSpecialty(bot), ...bot.capability.keywords].join(' ')),
  );

export function BotGallery({
  state,
  onRetry,
  onTeach,
}: {
  state: RosterState;
  onRetry: () => void;
  onTeach: () => void;
}) {
  const t = useText();
  const bots = useApp((app) => app.bots);
  const filter = useBots((store) => store.filter);
  const query = useBots((store) => store.query);
  const [toDelete, setToDelete] = useState<Bot | null>(null);
  const { error, run } = useAction();
  const shown = filterBots(bots, filter, query);
  return (
    <div className="page">
      <div className="page-column bots-gallery">
        <PageHead title={t('bots.title')} subtitle={t('bots.subtitle')}>
          <div className="row">
            <SearchField
              label={t('bots.search.label')}
              placeholder={t('bots.search.placeholder')}
              value={query}
              onChange={(typed) => useBots.setState({ query: typed })}
            />
            <TeachEntryButton onClick={onTeach} />
            <Button variant="primary" onClick={() => openBuilder('create')}>
              <Plus className="icon" />
              {t('bots.new')}
            </Button>
          </div>
        </PageHead>
        <Tabs
          className="mb-3"
          label={t('bots.title')}
          value={filter}
          onChange={(chosen) => useBots.setState({ filter: chosen })}
          options={FILTERS.map((value) => ({
            value,
            label: (
              <>
                {t(`bots.filter.${value}`)}
                <span className="count">{filterBots(bots, value).length}</span>
              </>
            ),
          }))}
        />
        <Problem className="mb-3">{error}</Problem>
        {state === 'loading' && (
          <div className="bot-cards" role="status" aria-busy aria-label={t('bots.loading')}>
            {Array.from({ length: 6 }, (_, at) => (
              <Skeleton key={at} className="h-36 rounded-8" />
            ))}
          </div>
        )}
        {state === 'error' && <LoadFailure title={t('bots.loadError')} onRetry={onRetry} />}
        {state === 'ready' && shown.length === 0 && (
          <div className="empty">
            <Search className="icon" />
            <b>{t('bots.noResults', { query: query.trim() || t(`bots.filter.${filter}`) })}</b>
            <Button variant="outline" onClick={() => useBots.setState({ query: '', filter: 'all' })}>
              {t('bots.clearSearch')}
            </Button>
          </div>
        )}
        {state === 'ready' && shown.length > 0 && (
          <div className="bot-cards">
            {shown.map((bot) => (
              <BotCard key={bot.id} bot={bot} onOpen={() => openBotChat(bot.id)}>
                <IconButton label={t('bots.card.edit', { name: bot.name })} onClick={() => openBuilder('edit', bot.id)}>
                  <Pencil className="icon" />
                </IconButton>
                <MenuButton
                  label={t('bots.card.menu', { name: bot.name })}
                  icon={<Ellipsis className="icon" />}
                  menuClassName="w-40"
                >
                  <MenuItem onClick={() => void run(() => duplicateBot(bot))}>
                    <Copy className="icon" />
                    {t('bots.card.duplicate')}
                  </MenuItem>
                  <MenuItem className="text-error" onClick={() => setToDelete(bot)}>
                    <Trash2 className="icon" />
                    {t('bots.card.delete')}
                  </MenuItem>
                </MenuButton>
              </BotCard>
            ))}
            <button
              type="button"
              className="card card-dashed dim flex min-h-36 items-center justify-center"
              onClick={() => openBuilder('create')}
            >
              <Plus className="icon" />
              {t('bots.new')}
            </button>
          </div>
        )}
      </div>
      {toDelete && <DeleteBotDialog bot={toDelete} onClose={() => setToDelete(null)} />}
    </div>
  );
}
