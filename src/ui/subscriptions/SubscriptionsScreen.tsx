import { useText } from '../texts.ts';

/** How much of each subscription is used. */
export function SubscriptionsScreen() {
  const t = useText();
  return (
    <div className="page">
      <div className="page-column">
        <header className="page-title">
          <h1>{t('subscriptions.title')}</h1>
        </header>
      </div>
    </div>
  );
}
