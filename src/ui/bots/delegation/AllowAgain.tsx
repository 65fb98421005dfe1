import { RequestButton } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { useText } from '../texts.ts';
import { askAgain } from './actions.ts';

/** Whether the person's "Deny" stands between two bots. */
export const useIsDeclined = (from: string, to: string): boolean =>
  useApp(({ botGrants }) =>
    botGrants.some(({ fromBotId, toBotId, mode }) => fromBotId === from && toBotId === to && mode === 'deny'),
  );

/** What a "Deny" does, and how to take it back. */
export function AllowAgain({ from, to }: { from: string; to: string }) {
  const t = useText();
  if (!useIsDeclined(from, to)) return null;
  return (
    <div className="row wrap">
      <span>{t('bots.delegation.declined.body')}</span>
      <RequestButton size="xs" variant="outline" request={() => askAgain(from, to)}>
        {t('bots.delegation.declined.allow')}
      </RequestButton>
    </div>
  );
}
