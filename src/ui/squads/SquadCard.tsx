import type { Squad } from '@halvek/shared/domain/squad';
import { Copy, type LucideIcon, Pencil, Plus, Trash2 } from 'lucide-react';
import { useRef, useState } from 'react';
import { Badge, Button, IconButton, ipcCode, Problem, TierBadge, useHandOnFocus, useTwoClicks } from '../kit/index.ts';
import { useApp } from '../store/app.ts';
import { forgetDraftsOf } from '../store/drafts.ts';
import { useText } from '../texts.ts';

interface SquadCardProps {
  squad: Squad;
  onRun: () => void;
  onEdit: () => void;
  onDuplicate: () => void;
}

export function SquadCard({ squad, onRun, onEdit, onDuplicate }: SquadCardProps) {
  const t = useText();
  const agents = useApp((state) => state.catalog?.agents);
  const [error, setError] = useState<string | null>(null);
  const card = useRef<HTMLLIElement>(null);
  useHandOnFocus(card);
  const { id, name, outcome, description, source, tier, agentIds, expectedPanes, gates } = squad;
  return (
    <li ref={card} className="card squad-card">
      <div className="row">
        <span className="label cut grow" title={outcome}>
          {outcome}
        </span>
        {source === 'custom' && (
          <Badge accent="var(--brand-accent)" className="uppercase">
            {t('squads.custom')}
          </Badge>
        )}
        <TierBadge tier={tier} />
        {source === 'custom' ? (
          <span className="row gap-0">
            <CardAction title={t('squads.edit')} onClick={onEdit} icon={Pencil} />
            <DeleteAction squadId={id} onError={setError} />
          </span>
        ) : (
          <CardAction title={t('squads.duplicate')} onClick={onDuplicate} icon={Copy} />
        )}
      </div>
      <Problem>{error}</Problem>
      <div className="grid content-start gap-1">
        <h2>{name}</h2>
        <p>{description}</p>
      </div>
      <div className="row wrap gap-1">
        {agentIds.map((agentId) => {
          const agent = agents?.find((known) => known.id === agentId);
          return (
            agent && (
              <Badge key={agentId} accent={agent.accent} title={agent.name}>
                {agent.shortLabel}
              </Badge>
            )
          );
        })}
      </div>
      <footer className="row">
        <span className="dim grow">
          {expectedPanes} {t('squads.panes', { count: expectedPanes })} · {gates} {t('squads.gates', { count: gates })}
        </span>
        <Button variant="outline" size="xs" onClick={onRun}>
          {t('squads.run')}
        </Button>
      </footer>
    </li>
  );
}

function CardAction({ title, onClick, icon: Icon }: { title: string; onClick: () => void; icon: LucideIcon }) {
  return (
    <IconButton label={title} small onClick={onClick}>
      <Icon className="icon icon-12" />
    </IconButton>
  );
}

function DeleteAction({ squadId, onError }: { squadId: string; onError: (text: string | null) => void }) {
  const t = useText();
  const { armed, press, disarm } = useTwoClicks(() => {
    onError(null);
    evu.squad.delete(squadId).then(
      () => forgetDraftsOf(squadId), // its card goes with the next list of squads
      (error: unknown) => onError(t(ipcCode(error) === 'SQUAD_IN_USE' ? 'squads.deleteInUse' : 'squads.deleteFailed')),
    );
  });
  const label = armed ? t('squads.deleteConfirm') : t('squads.delete');
  return (
    <button
      type="button"
      className={armed ? 'btn btn-xs btn-danger h-5' : 'icon-btn icon-btn-20 icon-btn-danger'}
      aria-label={label}
      title={label}
      onClick={press}
      onBlur={disarm}
    >
      {armed ? label : <Trash2 className="icon icon-12" />}
    </button>
  );
}

export function NewSquadCard({ onClick }: { onClick: () => void }) {
  const t = useText();
  return (
    <li>
      <button type="button" className="card card-dashed empty h-full min-h-35" onClick={onClick}>
        <Plus className="icon" />
        <b>{t('squads.newSquad')}</b>
        <p>{t('squads.newSquadHint')}</p>
      </button>
    </li>
  );
}
