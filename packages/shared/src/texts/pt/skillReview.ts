import type { skillReview as en } from '../en/skillReview.ts';
import type { Translation } from '../translation.ts';

export const skillReview: Translation<typeof en> = {
  tab: 'Skills',
  title: 'Skill review',
  running: 'review in progress',
  analysisTitle: 'Project analysis',
  analyzing: 'The maestro is analyzing the project…',
  recommendationsTitle: 'Recommended skills',
  searching: 'Searching for skills that match the project…',
  installedCount: '{{installed}}/{{total}} instaladas',
  hasScripts: 'scripts',
  hasScriptsHint: 'Esta skill traz scripts executáveis — eles só rodam quando um agente os usa.',
  warningHint: 'Security scan finding',
  summaryTitle: 'Summary',
  writingSummary: 'Wrapping up the review…',
  doneBanner: 'Revisão concluída em {{duration}}',
  failedBanner: 'Revisão falhou após {{duration}}',
  noAnalysis: 'No analysis recorded.',
  noRecommendations: 'No skills were recommended.',
  noSummary: 'No summary recorded.',
  trigger: 'Review skills',
  offerTitle: 'Equip the maestro for this project',
  offerBody:
    'O maestro pode analisar este projeto — stack, frameworks, arquitetura —, encontrar as skills que melhor combinam com ele, mostrar o que vai baixar e instalar tudo com progresso ao vivo.',
  offerAccept: 'Review now',
  offerDismiss: 'Not now',
  phase: {
    analysis: 'Análise',
    recommendations: 'Recomendações',
    install: 'Instalação',
    summary: 'Resumo',
  },
  status: {
    proposed: 'proposta',
    installing: 'instalando',
    installed: 'instalada',
    failed: 'falhou',
    skipped: 'dispensada',
  },
};
