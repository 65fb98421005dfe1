import { marketplace as en } from '@halvek/shared/texts/en/marketplace';
import { marketplace as pt } from '@halvek/shared/texts/pt/marketplace';
import { withTexts } from '../texts.ts';

export const { useText, currentText } = withTexts({ marketplace: en }, { marketplace: pt });
export type Lookup = ReturnType<typeof useText>;

/** The catalogue describes its skills in Portuguese, to agents too. */
export const SKILLS_IN_ENGLISH: Record<string, string> = {
  'design-dna': 'Extracts palette, typography and spacing from a reference.',
  styleboard: 'Builds the styleboard before any component is written.',
  packager: 'Packs the delivery with a manifest and a handoff.',
  'review-gate': 'A checklist for correctness, safety and regressions.',
  'security-review':
    'An OWASP/ASVS audit before QA: threat model, secrets, dependencies, the surface between the processes of desktop apps, and the verdict on the card.',
  'a11y-audit': 'Contrast, focus and keyboard navigation.',
  'perf-budget': 'Enforces a budget for the bundle and LCP.',
  'supabase-vercel-fullstack':
    'Adopts v0/Next.js projects: links Supabase and Vercel, migrations, preview branches, promotion and rollback.',
};
