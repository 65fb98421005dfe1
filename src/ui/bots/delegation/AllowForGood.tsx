import type { BotDelegation } from '@halvek/shared/domain/bot/delegation';
import { effectiveBotEdge } from '@halvek/shared/domain/bot/grant';
import { RequestButton } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { useBot } from '../store/roster.ts';
import { useText } from '../texts.ts';
import { allowForGood } from './actions.ts';

/** For a request that nobody has allowed: the next one may come while the person is away again. */
export function AllowForGood({ fromBotId: from, toBotId: to }: Pick<BotDelegation, 'fromBotId' | 'toBotId'>) {
  const t = useText();
  const [caller, callee] = [useBot(from), useBot(to)];
  const grant = useApp(({ botGrants }) => botGrants.find((one) => one.fromBotId === from && one.toBotId === to));
  if (!caller || !callee) return null;
  const names = { from: caller.name, to: callee.name };
  if (effectiveBotEdge(caller, to, grant) === 'always')
    return <p className="dim">{t('bots.delegation.unapproved.allowed', names)}</p>;
  return (
    <div className="row wrap">
      <span>{t('bots.delegation.unapproved.body', names)}</span>
      <RequestButton variant="outline" request={() => allowForGood(from, to)}>
        {t('bots.delegation.approval.allowAlways')}
      </RequestButton>
    </div>
  );
}
