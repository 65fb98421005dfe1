import type { Squad } from '@halvek/shared/domain/squad';
import { Plus } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Button, PageHead } from '../kit/index.ts';
import { useApp } from '../store/app.ts';
import { mergeSquads } from '../store/selectors.ts';
import { useText } from '../texts.ts';
import { BriefComposer } from './BriefComposer.tsx';
import { SquadBuilder } from './SquadBuilder.tsx';
import { NewSquadCard, SquadCard } from './SquadCard.tsx';

type View =
  | { name: 'list' }
  | { name: 'brief'; squad: Squad }
  | { name: 'builder'; base: Squad | null; editing: boolean };

/** Where every mission begins: the squads to start one with, and the way to build an own one. */
export function SquadPicker() {
  const [view, setView] = useState<View>({ name: 'list' });
  useDetectedClis();
  const back = () => setView({ name: 'list' });
  if (view.name === 'brief') return <BriefComposer squad={view.squad} onBack={back} />;
  if (view.name === 'builder') return <SquadBuilder base={view.base} editing={view.editing} onBack={back} />;
  return <SquadList onOpen={setView} />;
}

/** The models on offer depend on the CLIs of this machine. */
const useDetectedClis = () => {
  useEffect(() => {
    const { clis, setClis } = useApp.getState();
    if (clis.length > 0) return;
    evu.app.detectClis().then(setClis, () => {}); // unknown, every model counts as usable
  }, []);
};

function SquadList({ onOpen }: { onOpen: (view: View) => void }) {
  const t = useText();
  const catalog = useApp((state) => state.catalog);
  const customSquads = useApp((state) => state.customSquads);
  const build = (base: Squad | null, editing: boolean) => onOpen({ name: 'builder', base, editing });
  return (
    <div className="page">
      <div className="page-column page-wide">
        <PageHead label={t('missions.new')} title={t('squads.title')} subtitle={t('squads.subtitle')}>
          <Button variant="outline" onClick={() => build(null, false)}>
            <Plus className="icon" />
            {t('squads.newSquad')}
          </Button>
        </PageHead>
        <ul className="squad-cards">
          {mergeSquads(catalog, customSquads).map((squad) => (
            <SquadCard
              key={squad.id}
              squad={squad}
              onRun={() => onOpen({ name: 'brief', squad })}
              onEdit={() => build(squad, true)}
              onDuplicate={() => build(squad, false)}
            />
          ))}
          <NewSquadCard onClick={() => build(null, false)} />
        </ul>
      </div>
    </div>
  );
}
