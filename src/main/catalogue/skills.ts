/** The skills that the catalogue describes. It installs none: those lie in the skill store. */
import type { Skill } from '@halvek/shared/domain/squad';

export const SKILLS: readonly Skill[] = [
  {
    id: 'design-dna',
    name: 'Design DNA',
    description: 'Extrai paleta, tipografia e espaçamento de uma referência.',
    source: 'builtin',
  },
  {
    id: 'styleboard',
    name: 'Styleboard',
    description: 'Monta o styleboard antes de escrever componente.',
    source: 'builtin',
  },
  {
    id: 'packager',
    name: 'Packager',
    description: 'Empacota a entrega com manifesto e handoff.',
    source: 'builtin',
  },
  {
    id: 'review-gate',
    name: 'Review Gate',
    description: 'Checklist de correção, segurança e regressão.',
    source: 'builtin',
  },
  {
    id: 'security-review',
    name: 'Security Review',
    description:
      'Auditoria OWASP/ASVS antes do QA: modelo de ameaças, segredos, dependências, a superfície entre processos de ' +
      'apps desktop e o veredito no card.',
    source: 'builtin',
  },
  {
    id: 'a11y-audit',
    name: 'A11y Audit',
    description: 'Contraste, foco e navegação por teclado.',
    source: 'marketplace',
  },
  { id: 'perf-budget', name: 'Perf Budget', description: 'Impõe orçamento de bundle e LCP.', source: 'marketplace' },
  {
    id: 'supabase-vercel-fullstack',
    name: 'Supabase + Vercel Fullstack',
    description: 'Adota projetos v0/Next.js: liga Supabase e Vercel, migrations, preview branches, promote e rollback.',
    source: 'builtin',
  },
];
