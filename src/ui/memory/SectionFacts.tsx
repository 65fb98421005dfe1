import type { ProjectMemorySection } from '@halvek/shared/domain/projectMemory';
import { Check, Copy, Pin } from 'lucide-react';
import { IconButton, useCopy } from '../kit/index.ts';
import { useText } from '../texts.ts';
import { colorOf, factCount, sectionLabel, TIER_TEXT, TIERS, tierItems } from './tree.ts';

/** All facts of a section, in full. */
export function SectionFacts({ section }: { section: ProjectMemorySection }) {
  const t = useText();
  const tiers = TIERS.filter((tier) => tierItems(section, tier).length > 0);
  return (
    <>
      <header className="panel-head" style={{ '--tone': colorOf(section.name) }}>
        <i className="dot" />
        <h2 className="cut grow">{sectionLabel(t, section.name)}</h2>
        <span className="dim flex-none pr-2 text-11">
          {t('memory.factCount', { count: factCount({ sections: [section] }) })}
        </span>
      </header>
      <div className="panel-body">
        {tiers.length === 0 && <p className="dim">{t('memory.emptyTitle')}</p>}
        {tiers.map((tier) => (
          <section key={tier} className="mb-4">
            {section.archived.length > 0 && (
              <h3 className="label row gap-1" title={t(TIER_TEXT[tier].hint)}>
                {tier === 'archived' && <Pin className="icon icon-12" />}
                {t(TIER_TEXT[tier].name)}
              </h3>
            )}
            <ul>
              {tierItems(section, tier).map((fact, place) => (
                <Fact key={place} text={fact} />
              ))}
            </ul>
          </section>
        ))}
      </div>
    </>
  );
}

function Fact({ text }: { text: string }) {
  const t = useText();
  const { isCopied, copy } = useCopy();
  return (
    <li className="flex items-start gap-2 border-b border-line py-2 last:border-0">
      <p className="ink grow wrap-anywhere whitespace-pre-wrap">{text}</p>
      <IconButton className="-my-1" label={t(isCopied ? 'memory.copied' : 'memory.copy')} onClick={() => copy(text)}>
        {isCopied ? <Check className="icon icon-12" /> : <Copy className="icon icon-12" />}
      </IconButton>
    </li>
  );
}
