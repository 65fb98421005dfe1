import type { ContextFact } from '@halvek/shared/domain/contextEngine/knowledge';
import { Minus, Pin, PinOff, Plus, Trash2, TriangleAlert } from 'lucide-react';
import { memo, useCallback, useMemo, useState } from 'react';
import { Badge, RequestButton } from '../kit/index.ts';
import { useApp } from '../store/app.ts';
import { fmtRate, PROVENANCE_COLOR, stepConfidence } from './format.ts';
import { useText } from './texts.ts';

type Patch = Parameters<typeof evu.contextEngine.factUpdate>[0];
type OnPatch = (patch: Patch) => Promise<void>;

/** Facts as they are since the person has corrected them here. */
export const useCorrections = () => {
  const [corrected, setCorrected] = useState<ReadonlyMap<string, ContextFact>>(new Map());
  const onPatch: OnPatch = useCallback(async (patch) => {
    const fact = await evu.contextEngine.factUpdate(patch);
    setCorrected((before) => new Map(before).set(fact.id, fact));
  }, []);
  return { onPatch, asCorrected: (fact: ContextFact) => corrected.get(fact.id) ?? fact };
};

export function FactRows({ facts, onPatch }: { facts: ContextFact[]; onPatch: OnPatch }) {
  const cards = useApp((state) => state.boardCards);
  const titles = useMemo(() => new Map(cards.map(({ id, title }) => [id, title])), [cards]);
  return (
    <ul>
      {facts.map((fact) => (
        <FactRow key={fact.id} fact={fact} cardTitle={titles.get(fact.subject)} onPatch={onPatch} />
      ))}
    </ul>
  );
}

interface FactRowProps {
  fact: ContextFact;
  /** Of a card's outcome, which knows the card by its id. */
  cardTitle: string | undefined;
  onPatch: OnPatch;
}

const FactRow = memo(function FactRow({ fact, cardTitle, onPatch }: FactRowProps) {
  const t = useText();
  const { id: factId, source, confidence, pinned, files } = fact;
  const subject = cardTitle ?? fact.subject;
  const isInvalid = fact.invalidAt !== null;
  const paths = files.map(({ path }) => path).join(', ');
  const sourceName = t(`contextEngine.provenance.${source}`);
  const sending = (patch: Omit<Patch, 'factId'>) => ({
    disabled: isInvalid,
    request: () => onPatch({ factId, ...patch }),
  });
  return (
    <li
      className={`flex items-start gap-2 border-b border-line py-2 pr-2 pl-4 hover:bg-raised ${isInvalid ? 'faint' : ''}`}
    >
      <i
        className="dot dot-8 mt-2"
        style={{ '--tone': PROVENANCE_COLOR[source] }}
        title={sourceName}
        role="img"
        aria-label={sourceName}
      />
      <div className="grow">
        <p className="row h-6 gap-1.5">
          <b className={`cut font-medium ${isInvalid ? '' : 'ink'}`} title={subject}>
            {subject}
          </b>
          <Badge className="uppercase">{t(`contextEngine.factKind.${fact.kind}`)}</Badge>
          {pinned && (
            <Badge accent="var(--accent)">
              <Pin className="icon" />
              {t('contextEngine.facts.pinned')}
            </Badge>
          )}
          {files.some(({ stale }) => stale) && (
            <Badge accent="var(--color-warn)">
              <TriangleAlert className="icon" />
              {t('contextEngine.facts.stale')}
            </Badge>
          )}
          {isInvalid && (
            <Badge className="badge-dashed">
              {t(fact.supersededBy ? 'contextEngine.facts.superseded' : 'contextEngine.facts.invalidated')}
            </Badge>
          )}
        </p>
        <p className="wrap-anywhere">{fact.statement.replace(fact.subject, () => subject)}</p>
        {paths && (
          <p className="cut mono faint" title={paths}>
            {paths}
          </p>
        )}
      </div>
      <div className="row flex-none gap-0.5">
        <span className="num dim w-10 pr-1.5 text-right">{fmtRate(confidence)}</span>
        <RequestButton
          label={t('contextEngine.facts.confidenceDown')}
          icon={<Minus className="icon" />}
          {...sending({ confidence: stepConfidence(confidence, -0.1) })}
        />
        <RequestButton
          label={t('contextEngine.facts.confidenceUp')}
          icon={<Plus className="icon" />}
          {...sending({ confidence: stepConfidence(confidence, 0.1) })}
        />
        <RequestButton
          label={t(pinned ? 'contextEngine.facts.unpin' : 'contextEngine.facts.pin')}
          icon={pinned ? <PinOff className="icon" /> : <Pin className="icon" />}
          aria-pressed={pinned}
          {...sending({ pinned: !pinned })}
        />
        <RequestButton
          danger
          label={t('contextEngine.facts.invalidate')}
          icon={<Trash2 className="icon" />}
          {...sending({ invalidate: true })}
        />
      </div>
    </li>
  );
});
