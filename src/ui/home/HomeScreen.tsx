import { House } from 'lucide-react';
import { ScreenHead } from '../kit/index.ts';
import { useText } from '../texts.ts';
import { ContextSection } from './ContextSection.tsx';
import { EconomySection } from './EconomySection.tsx';
import { KnowledgeSection } from './KnowledgeSection.tsx';
import { SubscriptionsSection } from './SubscriptionsSection.tsx';

/** What the agents have done and used. Each section reads the store itself: metrics come many times a second. */
export function HomeScreen() {
  const t = useText();
  return (
    <>
      <ScreenHead icon={House} title={t('home.title')} />
      <div className="page">
        <div className="page-column page-wide grid grid-cols-1 gap-8 pt-6">
          <EconomySection />
          <ContextSection />
          <SubscriptionsSection />
          <KnowledgeSection />
        </div>
      </div>
    </>
  );
}
