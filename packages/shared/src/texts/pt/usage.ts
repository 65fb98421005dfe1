import type { usage as en } from '../en/usage.ts';
import type { Translation } from '../translation.ts';

export const usage: Translation<typeof en> = {
  cluster: 'Uso da Halvek',
  chipLabel: 'Uso do {{provider}}',
  popoverTitle: 'Limites de uso da Halvek',
  stale: 'Desatualizado há {{time}} — {{reason}}',
  staleReasonUnknown: 'motivo desconhecido',
  credits: 'Créditos: {{balance}}',
  creditsUnlimited: 'Créditos: ilimitados',
  updatedAgo: 'Atualizado há {{time}}',
  updatedAgoSeconds: 'Atualizado há {{seconds}}s',
  refresh: 'Atualizar o uso',
  viewDetails: 'Ver detalhes',
  status: {
    ok: 'Conectado',
    stale: 'Desatualizado',
    not_installed: 'Não instalado',
    not_logged_in: 'Sem login',
    unsupported: 'Sem suporte',
    error: 'Erro',
  },
  statusHint: {
    not_installed: 'O CLI do {{provider}} não foi encontrado nesta máquina.',
    not_logged_in: 'Faça login no CLI do {{provider}} para ver o uso aqui.',
    unsupported: 'Não há uso de assinatura para mostrar do {{provider}}.',
    error: 'A Halvek não conseguiu ler o uso do {{provider}}.',
  },
  pace: {
    onPace: 'Dentro do ritmo',
    abovePace: 'Acima do ritmo',
    abovePaceProjected: 'Acima do ritmo — projeção de esgotar às {{time}}',
    abovePaceProjectedTomorrow: 'Acima do ritmo — projeção de esgotar amanhã às {{time}}',
    abovePaceProjectedWeekday: 'Acima do ritmo — projeção de esgotar {{weekday}} às {{time}}',
    abovePaceProjectedRelative: 'Acima do ritmo — projeção de esgotar em {{days}}d {{hours}}h',
    limitReached: 'Limite atingido',
  },
  chipTooltip: {
    window: '{{label}} {{percent}}% · {{reset}}',
    stale: 'desatualizado há {{time}} — {{reason}}',
    reason: '{{reason}}',
  },
};
