import { History } from 'lucide-react';
import { Badge, useQuery } from '../kit/index.ts';
import { fmtUsd } from './format.ts';
import { Records, type Scope, Table, TitleCell } from './parts.tsx';
import { useText } from './texts.ts';

const OUTCOME_TONE = { open: 'dim', done: 'online', failed: 'error', aborted: 'warn' };

export function EpisodesTab({ workspaceId, missionId }: Scope) {
  const t = useText();
  const loaded = useQuery(`episodes:${workspaceId}:${missionId}`, () =>
    evu.contextEngine.episodes({ workspaceId, missionId, limit: 200 }),
  );
  return (
    <Records {...loaded} icon={History} empty={t('contextEngine.episodes.empty')}>
      {(episodes) => (
        <Table
          minWidth={720}
          words={[t('contextEngine.episodes.card'), t('contextEngine.episodes.outcome')]}
          figures={(['files', 'cost', 'requests', 'qaRoundTrips'] as const).map((name) =>
            t(`contextEngine.episodes.${name}`),
          )}
        >
          {episodes.map(({ id, kind, title, outcome, filesTouched, costUsd, requests, qaRoundTrips }) => (
            <tr key={id}>
              <TitleCell
                title={title}
                badge={kind === 'mission' && <Badge>{t('contextEngine.episodes.mission')}</Badge>}
              />
              <td className={`text-10 font-medium uppercase ${OUTCOME_TONE[outcome]}`}>
                {t(`contextEngine.outcome.${outcome}`)}
              </td>
              <td className="num">{filesTouched.length}</td>
              <td className="num">{fmtUsd(costUsd)}</td>
              <td className="num">{requests}</td>
              <td className={`num ${qaRoundTrips > 0 ? 'warn' : ''}`}>{qaRoundTrips}</td>
            </tr>
          ))}
        </Table>
      )}
    </Records>
  );
}
