import type { ContextFact } from '@halvek/shared/domain/contextEngine/knowledge';
import { Lightbulb, Minus, Pin, PinOff, Plus, Trash2, TriangleAlert } from 'lucide-react';
import { memo, useCallback, useState } from 'react';
import { Badge, RequestButton, SearchField, useQuery } from '../kit/index.ts';
import { fmtRate, PROVENANCE_COLOR, stepConfidence } from './format.ts';
import { Records, type Scope } from './parts.tsx';
import { useText } from './texts.ts';
import { useFactSearch } from './useFactSearch.ts';

type Patch = Parameters<typeof evu.contextEngine.factUpdate>[0];

const PAGE = 200;

export function FactsTab({ workspaceId, missionId }: Scope) {
  const t = useText();
  const read = (offset: number) =>
    evu.contextEngine.facts({ workspaceId, missionId, includeInvalid: true, limit: PAGE, offset });
  const { data, error, change } = useQuery(`facts:${workspaceId}:${missionId}`, () => read(0));
  const { text, type, found } = useFactSearch({ workspaceId, missionId });
  /** As they are since the person has changed them here. */
  const [corrected, setCorrected] = useState<ReadonlyMap<string, ContextFact>>(new Map());
  const onPatch = useCallback(async (patch: Patch) => {
    const fact = await evu.contextEngine.factUpdate(patch);
    setCorrected((before) => new Map(before).set(fact.id, fact));
  }, []);
  const readMore = async () => {
    const { facts, total } = await read(data!.facts.length);
    const isNew = ({ id }: ContextFact) => !data!.facts.some((known) => known.id === id); // the order may have changed
    change({ facts: [...data!.facts, ...facts.filter(isNew)], total: facts.length > 0 ? total : data!.facts.length });
  };
  const visible = (found ?? data?.facts)?.map((fact) => corrected.get(fact.id) ?? fact) ?? null;

  return (
    <div className="flex h-full flex-col">
      <div className="flex-none border-b border-line px-4 py-2">
        <SearchField
          className="w-full"
          label={t('contextEngine.facts.searchPlaceholder')}
          value={text}
          onChange={type}
        />
      </div>
      <div className="page">
        <Records
          data={visible}
          error={error}
          icon={Lightbulb}
          empty={t(`contextEngine.facts.${found ? 'noneFound' : 'empty'}`)}
        >
          {(facts) => (
            <>
              <ul>
                {facts.map((fact) => (
                  <FactRow key={fact.id} fact={fact} onPatch={onPatch} />
                ))}
              </ul>
              {!found && data && data.facts.length < data.total && (
                <div className="p-4 text-center">
                  <RequestButton variant="outline" request={readMore}>
                    {t('contextEngine.facts.showMore')}
                  </RequestButton>
                </div>
              )}
            </>
          )}
        </Records>
      </div>
    </div>
  );
}

const FactRow = memo(function FactRow({
  fact,
  onPatch,
}: {
  fact: ContextFact;
  onPatch: (patch: Patch) => Promise<void>;
}) {
  const t = useText();
  const { id: factId, subject, source, confidence, pinned, files } = fact;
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
        <p className="wrap-anywhere">{fact.statement}</p>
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
