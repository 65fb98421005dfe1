/** Ready-made teams, chosen by the result that they deliver. They leave the choice of models open. */
import { Squad } from '@halvek/shared/domain/squad';
import type { z } from 'zod';

const template = (squad: Omit<z.input<typeof Squad>, 'maestroAgentId' | 'tier'>): Squad =>
  Squad.parse({ ...squad, maestroAgentId: 'maestro', tier: 'free' });

export const SQUADS: readonly Squad[] = [
  template({
    id: 'cinema-site',
    name: 'Cinema Site',
    outcome: 'Site',
    description:
      'Rouba o DNA da referência. Landing completa com design extraído ao vivo, copy por seção e imagens em paralelo.',
    agentIds: ['design-scout', 'pilot', 'scribe'],
    recipeIds: ['r-design', 'r-impl', 'r-docs'],
    briefTemplate: 'Faça a landing de {produto} — {oferta}. Referência visual: {referencia}.',
    expectedPanes: 3,
    gates: 2,
  }),
  template({
    id: 'saas-10k',
    name: 'SaaS 10K',
    outcome: 'SaaS',
    description: 'App inteiro e, por cima, o cofre: auditores interrogam auth, dados cross-tenant e billing.',
    agentIds: ['pilot', 'refactorer', 'security', 'reviewer', 'scribe'],
    recipeIds: ['r-impl', 'r-refactor', 'r-security', 'r-review', 'r-docs'],
    briefTemplate: 'Construa {produto} com auth, billing e multi-tenant. Stack: {stack}.',
    expectedPanes: 5,
    gates: 4,
  }),
  template({
    id: 'app-factory',
    name: 'App Factory',
    outcome: 'App',
    description: 'Backend e frontend em paralelo, contra o contrato — não um contra o outro.',
    agentIds: ['pilot', 'refactorer', 'reviewer'],
    recipeIds: ['r-impl', 'r-refactor', 'r-review'],
    briefTemplate: 'App {produto}: backend {backend} + frontend {frontend}, contrato em {contrato}.',
    expectedPanes: 4,
    gates: 3,
  }),
  template({
    id: 'qa-gate',
    name: 'QA Gate',
    outcome: 'QA',
    description: 'Três lentes de revisão sobre o diff atual: correção, segurança e regressão.',
    agentIds: ['security', 'reviewer', 'refactorer'],
    recipeIds: ['r-security', 'r-review', 'r-refactor'],
    briefTemplate: 'Revise a branch {branch} procurando {foco}.',
    expectedPanes: 3,
    gates: 2,
  }),
  template({
    id: 'autopilot',
    name: 'Autopilot',
    outcome: 'Automação',
    description: 'Roda de madrugada. Só te acorda se quebrar: script + cron + log + alarme de falha.',
    agentIds: ['pilot', 'scribe'],
    recipeIds: ['r-impl', 'r-docs'],
    briefTemplate: 'Automatize {tarefa}, agendada para {horario}, alertando em {canal}.',
    expectedPanes: 2,
    gates: 1,
  }),
  template({
    id: 'supabase-vercel-fullstack',
    name: 'Fullstack Supabase+Vercel',
    outcome: 'App fullstack',
    description:
      'Adota um projeto v0/Next.js existente e dá suporte de longo prazo: liga Supabase e Vercel, versiona migrations, ' +
      'promove preview → produção com rollback.',
    agentIds: ['pilot', 'supabase-architect', 'vercel-deployer', 'reviewer', 'scribe'],
    recipeIds: ['r-impl', 'r-data', 'r-deploy', 'r-review', 'r-docs'],
    briefTemplate:
      'Traga {produto} (Next.js + Supabase + Vercel, estilo v0) para produção: ambientes reais, migrations e deploy. ' +
      'Repositório: {repositorio}.',
    expectedPanes: 5,
    gates: 3,
  }),
];

/** A ready-made team. The user's own squads are in the state. */
export const squadById = (id: string): Squad | undefined => SQUADS.find((squad) => squad.id === id);
