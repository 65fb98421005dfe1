import { RequestButton, useQuery } from '../../kit/index.ts';
import { useText } from '../texts.ts';

/** A bot asks for people who had opted out. Only the person lets them be contacted again. */
export function ContactAgain({ keys }: { keys: string[] }) {
  const t = useText();
  const { data, change } = useQuery(keys.join('\n'), () => evu.bots.optOuts(keys));
  if (!data) return null;
  const isAsked = data.optedOut.length > 0;
  return (
    <div className="row wrap justify-center">
      <span className="wrap-anywhere">
        {t(`bots.contactAgain.${isAsked ? 'ask' : 'allowed'}`, { names: keys.join(', ') })}
      </span>
      {isAsked && (
        <RequestButton variant="outline" request={() => evu.bots.optOuts(keys, true).then(change)}>
          {t('bots.contactAgain.allow')}
        </RequestButton>
      )}
    </div>
  );
}
