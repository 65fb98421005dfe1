import type { Briefing } from '@halvek/shared/domain/contextEngine/briefing';
import { FileText } from 'lucide-react';
import { Badge, useQuery } from '../kit/index.ts';
import { Entries, LongText, Records, type Scope } from './parts.tsx';
import { useText } from './texts.ts';

export function BriefingsTab({ workspaceId, missionId }: Scope) {
  const t = useText();
  const loaded = useQuery(`briefings:${workspaceId}:${missionId}`, () =>
    evu.contextEngine.briefings({ workspaceId, missionId, limit: 100 }),
  );
  return (
    <Records {...loaded} icon={FileText} empty={t('contextEngine.briefings.empty')}>
      {(briefings) => (
        <Entries entries={briefings} head={(one) => <Head {...one} />} details={(one) => <Details {...one} />} />
      )}
    </Records>
  );
}

function Head({ request: { task, cardId }, tokensEstimate, measuredContextTokens: measured }: Briefing) {
  const t = useText();
  const more = (measured ?? 0) - tokensEstimate;
  return (
    <>
      <strong className="cut" title={task.title}>
        {task.title}
      </strong>
      {cardId && <Badge className="font-mono">{cardId}</Badge>}
      <span className="num dim ml-auto">
        {t('contextEngine.briefings.estimate')}: {tokensEstimate}
        {measured !== null && (
          <>
            {` · ${t('contextEngine.briefings.measured')}: ${measured} `}
            <span className={more > 0 ? 'warn' : 'online'}>({more > 0 ? `+${more}` : more})</span>
          </>
        )}
      </span>
    </>
  );
}

function Details({ warnings, text, sections }: Briefing) {
  const t = useText();
  return (
    <>
      {warnings.map((warning, place) => (
        <p key={place} className="warn wrap-anywhere">
          ⚠ {warning}
        </p>
      ))}
      <LongText text={text} />
      <div className="chips">
        {sections.map(({ id, tokens }) => (
          <Badge key={id} className="font-mono" title={t('contextEngine.briefings.sectionTokens', { tokens })}>
            {id} · {tokens}t
          </Badge>
        ))}
      </div>
    </>
  );
}
