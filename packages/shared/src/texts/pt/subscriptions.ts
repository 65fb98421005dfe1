import type { subscriptions as en } from '../en/subscriptions.ts';
import type { Translation } from '../translation.ts';

export const subscriptions: Translation<typeof en> = {
  title: 'Assinaturas',
  subtitle: 'Quanto de cada plano foi usado.',
  refresh: 'Atualizar',
  notConnected: 'Não conectado',
  notConnectedHint: 'Faça login no CLI do Claude para ver o uso desta conta aqui.',
  unavailable: 'Uso indisponível',
  unavailableGeneric: 'O app não conseguiu falar com o serviço de uso.',
  account: 'Conta',
  accountUnknown: 'Sem conta',
  plan: 'Plano',
  planUnknown: 'Plano desconhecido',
  windowMissing: 'Sem dados para esta janela.',
  utilizationLabel: 'Usado',
  utilization: '{{percent}}% usado',
  resetsIn: 'reseta em {{time}}',
  resetUnknown: 'horário de reset desconhecido',
  resetNow: 'resetando agora',
  asOf: 'às {{time}}',
  providers: {
    claude: 'Claude',
    codex: 'Codex',
    gemini: 'Gemini',
    grok: 'Grok',
    cursor: 'Cursor',
  },
  window: {
    session: 'Sessão (5h)',
    weekly: 'Semanal (7 dias)',
    weekly_model: 'Semanal — {{label}}',
    weekly_model_generic: 'Semanal (modelo)',
    monthly: 'Mensal (ciclo de cobrança)',
  },
};
