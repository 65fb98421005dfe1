/** The catalogue in the window's language. Models always read the wording of the files beside. */
import type { Agent, Skill, Squad } from '@halvek/shared/domain/squad';
import type { Locale } from '@halvek/shared/texts/locale';
import { currentLanguage } from '../common/sentences.ts';

/** The files beside describe squads and skills in Portuguese, and most agents in English. */
const SQUADS: Readonly<Record<string, Pick<Squad, 'description' | 'briefTemplate'> & { outcome?: string }>> = {
  'cinema-site': {
    description:
      "Steals the reference's DNA. A whole landing page with design extracted live, copy by section and images in parallel.",
    briefTemplate: 'Make the landing page of {product} — {offer}. Visual reference: {reference}.',
  },
  'saas-10k': {
    description: 'The whole app and, on top, the vault: auditors question auth, cross-tenant data and billing.',
    briefTemplate: 'Build {product} with auth, billing and multi-tenancy. Stack: {stack}.',
  },
  'app-factory': {
    description: 'Backend and frontend in parallel, against the contract — not against each other.',
    briefTemplate: 'App {product}: backend {backend} + frontend {frontend}, contract in {contract}.',
  },
  'qa-gate': {
    description: 'Three lenses of review on the current diff: correctness, security and regression.',
    briefTemplate: 'Review the branch {branch}, looking for {focus}.',
  },
  autopilot: {
    outcome: 'Automation',
    description: 'Runs at night. Wakes you only if it breaks: script + cron + log + failure alarm.',
    briefTemplate: 'Automate {task}, scheduled for {time}, alerting on {channel}.',
  },
  'supabase-vercel-fullstack': {
    outcome: 'Fullstack app',
    description:
      'Adopts an existing v0/Next.js project and supports it for the long term: connects Supabase and Vercel, versions migrations, promotes preview → production with rollback.',
    briefTemplate:
      'Bring {product} (Next.js + Supabase + Vercel, v0 style) to production: real environments, migrations and deploy. Repository: {repository}.',
  },
};

const AGENTS: Readonly<Record<string, Partial<Record<Locale, string>>>> = {
  pilot: { 'pt-BR': 'Implementa o grosso da tarefa, com esforço alto.' },
  'design-scout': { 'pt-BR': 'Extrai direção visual e tokens de referências.' },
  reviewer: {
    'pt-BR':
      'Gate de qualidade antes do merge. Começa a testar assim que o primeiro card chega a Aguardando QA e trabalha em paralelo com o desenvolvimento — nunca espera o resto terminar. Roda jornadas end-to-end com Playwright em navegador visível quando a missão pede o fluxo E2E.',
  },
  security: {
    en: 'Information security specialist. Audits all code before the Reviewer: when it fails, puts the vulnerability on the card and sends it back to be mended.',
  },
  refactorer: { 'pt-BR': 'Trabalho mecânico em um modelo barato.' },
  scribe: { 'pt-BR': 'Documentação e manifestos.' },
  'supabase-architect': { 'pt-BR': 'Especialista em dados, auth, migrations e RLS para projetos com Supabase.' },
  'vercel-deployer': {
    'pt-BR': 'Especialista em build, ambientes, deploys e domínios para projetos hospedados na Vercel.',
  },
  maestro: { 'pt-BR': 'Orquestrador. Não edita código.' },
  halvek: {
    'pt-BR': 'Agente do assistente de voz global. Só lê o workspace; age por comandos do app.',
  },
};

const SKILLS: Readonly<Record<string, string>> = {
  'design-dna': 'Extracts palette, typography and spacing from a reference.',
  styleboard: 'Builds the styleboard before any component is written.',
  packager: 'Packs the delivery with a manifest and a handoff.',
  'review-gate': 'A checklist for correctness, security and regression.',
  'security-review':
    "An OWASP/ASVS audit before QA: threat model, secrets, dependencies, the surface between a desktop app's processes, and the verdict on the card.",
  'a11y-audit': 'Contrast, focus and keyboard navigation.',
  'perf-budget': 'Enforces a budget for bundle size and LCP.',
  'supabase-vercel-fullstack':
    'Adopts v0/Next.js projects: connects Supabase and Vercel, migrations, preview branches, promote and rollback.',
};

export const shownSquad = (squad: Squad): Squad =>
  currentLanguage() === 'en' ? { ...squad, ...SQUADS[squad.id] } : squad;

export const shownAgent = (agent: Agent): Agent => ({
  ...agent,
  description: AGENTS[agent.id]?.[currentLanguage()] ?? agent.description,
});

export const shownSkill = (skill: Skill): Skill =>
  currentLanguage() === 'en' ? { ...skill, description: SKILLS[skill.id] ?? skill.description } : skill;
