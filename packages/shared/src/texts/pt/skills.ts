import type { skills as en } from '../en/skills.ts';
import type { Translation } from '../translation.ts';

export const skills: Translation<typeof en> = {
  title: 'Skills',
  subtitle:
    'Procedimentos reutilizáveis (formato SKILL.md) que o maestro pode entregar aos agentes quando uma tarefa precisa. Instale por link ou upload — o maestro decide quando usar.',
  install: 'Instalar uma skill',
  installLink: 'Instalar',
  upload: 'Upload',
  uploadFolder: 'Uma pasta com SKILL.md',
  uploadZip: 'Um arquivo .zip',
  installed: 'Instaladas',
  linkPlaceholder: 'owner/repo (GitHub), URL do repo ou URL .zip',
  installHint:
    'owner/repo do GitHub, URL de repositório ou .zip. O upload aceita uma pasta com SKILL.md ou um .zip. Skills nunca rodam sozinhas — só quando um agente usa.',
  empty: 'Nenhuma skill instalada ainda.',
  reportInstalled: '{{number}} instalada(s): {{names}}',
  reportReplaced: '{{number}} substituída(s): {{names}}',
  reportLeft: '{{number}} não instalada(s), pois você tem outras skills com estes nomes: {{names}}',
  replace: 'Substituir as minhas',
  reportSkipped: '{{number}} ignorada(s)',
  reportNothing: 'nada instalado',
  source: {
    builtin: 'incluída',
    github: 'github',
    url: 'url',
    upload: 'upload',
    taught: 'ensinada',
  },
  view: 'Ver',
  remove: 'Remover',
  removeConfirm: 'Confirmar remoção',
};
