import type { Bot } from '@halvek/shared/domain/bot/bot';
import type { BotEdgeMode } from '@halvek/shared/domain/bot/grant';
import { Plus } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button, Toggle } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { BotAvatar } from '../BotAvatar.tsx';
import { guardedNav, openBuilder } from '../store/bots.ts';
import { useText } from '../texts.ts';
import { callersOf, type DraftProps, peersOf } from './draft.ts';

const WORDS = { ask: 'ask', always: 'always', deny: 'never' } as const;

export function CollaborationSection({ draft, change, botId }: DraftProps & { botId: string | undefined }) {
  const t = useText();
  const bots = useApp((state) => state.bots);
  const peers = peersOf(botId, bots);
  const callers = callersOf(botId, bots);
  const outgoing = t('bots.builder.edges.label');
  const incoming = t('bots.builder.incoming.label');
  return (
    <section className="builder-section">
      <h2>{t('bots.builder.section.collaboration')}</h2>
      <Toggle
        label={t('bots.builder.canDelegate.label')}
        hint={t('bots.builder.canDelegate.hint')}
        checked={draft.canDelegate}
        onChange={(canDelegate) => change({ canDelegate })}
      />
      {draft.canDelegate && (
        <Permissions title={outgoing} hint={t('bots.builder.edges.hint')}>
          {peers.length === 0 && (
            <div className="card card-dashed flex items-center justify-between">
              {t('bots.builder.edges.none')}
              <Button size="xs" variant="outline" onClick={() => guardedNav(() => openBuilder('create'))}>
                <Plus className="icon icon-12" />
                {t('bots.new')}
              </Button>
            </div>
          )}
          {peers.map((peer) => (
            <EdgeRow
              key={peer.id}
              group={outgoing}
              bot={peer}
              name={peer.name}
              modes={['ask', 'always', 'deny']}
              value={draft.edges[peer.id] ?? draft.otherPeers}
              onChange={(mode) => change({ edges: { ...draft.edges, [peer.id]: mode } })}
            />
          ))}
          <EdgeRow
            group={outgoing}
            name={t('bots.builder.edges.others')}
            modes={['ask', 'always']}
            value={draft.otherPeers}
            onChange={(otherPeers) => change({ otherPeers })}
          />
        </Permissions>
      )}
      <Toggle
        label={t('bots.builder.discoverable.label')}
        hint={t('bots.builder.discoverable.hint')}
        checked={draft.delegable}
        onChange={(delegable) => change({ delegable })}
      />
      {draft.delegable && callers.length > 0 && (
        <Permissions title={incoming} hint={t('bots.builder.incoming.hint')}>
          {callers.map((caller) => (
            <EdgeRow
              key={caller.id}
              group={incoming}
              bot={caller}
              name={caller.name}
              modes={['ask', 'always', 'deny']}
              value={draft.incoming[caller.id] ?? caller.delegation.otherPeers}
              onChange={(mode) => change({ incoming: { ...draft.incoming, [caller.id]: mode } })}
            />
          ))}
        </Permissions>
      )}
    </section>
  );
}

function Permissions({ title, hint, children }: { title: string; hint: string; children: ReactNode }) {
  return (
    <div className="card ml-12 grid-cols-1">
      <header>
        <h3>{title}</h3>
        <p className="field-hint">{hint}</p>
      </header>
      {children}
    </div>
  );
}

interface EdgeRowProps<Mode> {
  group: string;
  bot?: Bot;
  name: string;
  modes: readonly Mode[];
  value: Mode;
  onChange: (mode: Mode) => void;
}

function EdgeRow<Mode extends BotEdgeMode>({ group, bot, name, modes, value, onChange }: EdgeRowProps<Mode>) {
  const t = useText();
  return (
    <div className="row">
      {bot && <BotAvatar bot={bot} />}
      <span className={`grow ${bot ? 'ink cut' : 'dim'}`}>{name}</span>
      <select
        className="input input-compact w-48 text-12"
        aria-label={`${group}: ${name}`}
        value={value}
        onChange={(event) => onChange(event.target.value as Mode)}
      >
        {modes.map((mode: BotEdgeMode) => (
          <option key={mode} value={mode}>
            {t(`bots.builder.edges.${WORDS[mode]}`)}
          </option>
        ))}
      </select>
    </div>
  );
}
