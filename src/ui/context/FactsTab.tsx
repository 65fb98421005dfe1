import type { ContextFact } from '@halvek/shared/domain/contextEngine/knowledge';
import { Lightbulb } from 'lucide-react';
import { RequestButton, SearchField, useQuery } from '../kit/index.ts';
import { FactRows, useCorrections } from './FactRows.tsx';
import { Records, type Scope } from './parts.tsx';
import { useText } from './texts.ts';
import { useFactSearch } from './useFactSearch.ts';

const PAGE = 200;

export function FactsTab({ workspaceId, missionId }: Scope) {
  const t = useText();
  const read = (offset: number) =>
    evu.contextEngine.facts({ workspaceId, missionId, includeInvalid: true, limit: PAGE, offset });
  const { data, error, change } = useQuery(`facts:${workspaceId}:${missionId}`, () => read(0));
  const { text, type, found } = useFactSearch({ workspaceId, missionId });
  const { onPatch, asCorrected } = useCorrections();
  const readMore = async () => {
    const { facts, total } = await read(data!.facts.length);
    const isNew = ({ id }: ContextFact) => !data!.facts.some((known) => known.id === id); // the order may have changed
    change({ facts: [...data!.facts, ...facts.filter(isNew)], total: facts.length > 0 ? total : data!.facts.length });
  };
  const visible = (found ?? data?.facts)?.map(asCorrected) ?? null;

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
      <div className="page [scrollbar-gutter:stable]">
        <Records
          data={visible}
          error={error}
          icon={Lightbulb}
          empty={t(`contextEngine.facts.${found ? 'noneFound' : 'empty'}`)}
        >
          {(facts) => (
            <>
              <FactRows facts={facts} onPatch={onPatch} />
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
