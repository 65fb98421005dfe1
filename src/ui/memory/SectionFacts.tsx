import type { ProjectMemorySection } from '@halvek/shared/domain/projectMemory';
import { Check, Copy, Pin } from 'lucide-react';
import { IconButton, useCopy } from '../kit/index.ts';
import { useText } from '../texts.ts';
import { colorOf, factCount, type FactSelection, sectionLabel, TIER_TEXT, TIERS, tierItems } from './tree.ts';

interface SectionFactsProps {
  section: ProjectMemorySection;
  onSelect: (selection: FactSelection) => void;
}

/** All facts of a section, in full: the tree has room for their first words only. */
export function SectionFacts({ section, onSelect }: SectionFactsProps) {
  const t = useText();
  const color = colorOf(section.name);
  const tiers = TIERS.filter((tier) => tierItems(section, tier).length > 0);
  return (
    <>
      <header className="panel-head gap-1.5 pr-4" style={{ '--tone': color }}>
        <i className="dot" />
        <h2 className="cut grow text-13" style={{ color }}>
          {sectionLabel(t, section.name)}
        </h2>
        <span className="count flex-none">{t('memory.factCount', { count: factCount({ sections: [section] }) })}</span>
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
            <ul className="-mx-2">
              {tierItems(section, tier).map((fact, index) => (
                <Fact key={index} text={fact} onSelect={() => onSelect({ section: section.name, tier, index })} />
              ))}
            </ul>
          </section>
        ))}
      </div>
    </>
  );
}

function Fact({ text, onSelect }: { text: string; onSelect: () => void }) {
  const t = useText();
  const { isCopied, copy } = useCopy();
  return (
    <li className="flex items-start">
      <button
        type="button"
        className="ink grow rounded-4 px-2 py-1.5 text-left wrap-anywhere whitespace-pre-wrap hover:bg-raised"
        onClick={onSelect}
      >
        {text}
      </button>
      <IconButton label={t(isCopied ? 'memory.copied' : 'memory.copy')} onClick={() => copy(text)}>
        {isCopied ? <Check className="icon icon-12" /> : <Copy className="icon icon-12" />}
      </IconButton>
    </li>
  );
}
