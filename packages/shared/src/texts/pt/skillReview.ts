import type { skillReview as en } from '../en/skillReview.ts';
import type { Translation } from '../translation.ts';

export const skillReview: Translation<typeof en> = {
  tab: 'Skills',
  title: 'Revisão de skills',
  running: 'revisão em andamento',
  analysisTitle: 'Análise do projeto',
  analyzing: 'O maestro está analisando o projeto…',
  recommendationsTitle: 'Skills recomendadas',
  searching: 'Buscando skills que combinam com o projeto…',
  installedCount: '{{installed}}/{{total}} instaladas',
  hasScripts: 'scripts',
  hasScriptsHint: 'Esta skill traz scripts executáveis — eles só rodam quando um agente os usa.',
  warningHint: 'Achado da verificação de segurança',
  summaryTitle: 'Resumo',
  writingSummary: 'Concluindo a revisão…',
  doneBanner: 'Revisão concluída em {{duration}}',
  failedBanner: 'Revisão falhou após {{duration}}',
  noAnalysis: 'Nenhuma análise registrada.',
  noRecommendations: 'Nenhuma skill foi recomendada.',
  noSummary: 'Nenhum resumo registrado.',
  trigger: 'Revisar skills',
  offerTitle: 'Equipe o maestro para este projeto',
  offerBody:
    'O maestro pode analisar este projeto — stack, frameworks, arquitetura —, encontrar as skills que melhor combinam com ele, mostrar o que vai baixar e instalar tudo com progresso ao vivo.',
  offerAccept: 'Revisar agora',
  offerDismiss: 'Agora não',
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
