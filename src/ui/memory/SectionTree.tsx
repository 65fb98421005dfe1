import type { ProjectMemorySection } from '@halvek/shared/domain/projectMemory';
import { Brain, Pin } from 'lucide-react';
import { useText } from '../texts.ts';
import { colorOf, factCount, sectionLabel } from './tree.ts';

interface SectionTreeProps {
  sections: ProjectMemorySection[];
  open: ProjectMemorySection;
  rootLabel: string;
  onOpen: (section: string) => void;
}

/** The sections to both sides of the project, in reading order. Each has a row of its own, so that no label is covered. */
export function SectionTree({ sections, open, rootLabel, onOpen }: SectionTreeProps) {
  const t = useText();
  const half = Math.ceil(sections.length / 2);
  const sides = [sections.slice(0, half), sections.slice(half)];
  const [left, right] = sides.map((side, place) => (
    <ul key={place} className="memory-side">
      {side.map((section) => {
        const label = sectionLabel(t, section.name);
        const count = factCount({ sections: [section] });
        return (
          <li key={section.name} style={{ '--tone': colorOf(section.name) }}>
            <button
              type="button"
              aria-label={`${label} (${count})`}
              aria-current={section === open}
              onClick={() => onOpen(section.name)}
            >
              <span className="memory-count">{count}</span>
              <span className="cut">{label}</span>
              {section.archived.length > 0 && <Pin className="icon icon-12" />}
            </button>
          </li>
        );
      })}
    </ul>
  ));
  return (
    <nav className="memory-tree" aria-label={t('memory.title')}>
      {left}
      <div className="memory-root" aria-hidden>
        <svg viewBox="0 0 100 100" preserveAspectRatio="none">
          {sides.map((side, place) =>
            side.map((section, row) => {
              const y = (100 * (row + 0.5)) / side.length;
              const [bend, x] = place === 0 ? [25, 0] : [75, 100];
              return (
                <path
                  key={section.name}
                  d={`M50 50C${bend} 50 ${bend} ${y} ${x} ${y}`}
                  stroke={colorOf(section.name)}
                  strokeWidth={section === open ? 2 : 1}
                  opacity={section === open ? 1 : 0.4}
                />
              );
            }),
          )}
        </svg>
        <i>
          <Brain className="size-6" strokeWidth={1.5} />
        </i>
        <span className="cut">{rootLabel}</span>
      </div>
      {right}
    </nav>
  );
}
