/** The words that several rules share, as pieces of patterns. */
import { any, maybe } from './text.ts';

export const ART_WORDS = 'the|a|an|o|os|as|um|uma|my|meu|minha|este|esta|esse|essa|this|that|current|atual';
export const ART = maybe(ART_WORDS);

const PARA = any('para|pra|pro');
export const OPEN_PT = 'abre|abrir|abra';
export const SHOW_PT = 'mostra|mostrar|mostre';
export const SELECT_PT = 'seleciona|selecionar|selecione';
export const CHANGE_PT = 'troca|trocar|troque|muda|mudar|mude';
export const CREATE = 'create|cria|criar|crie';
export const SWITCH_TO = `switch to|go to|${any('vai|va|ir|vamos', CHANGE_PT)} ${PARA}`;

export const OPT_NAV = maybe(
  SWITCH_TO,
  'goto|open|show|navigate to|take me to|exibe|exibir',
  OPEN_PT,
  SHOW_PT,
  `${any('navega|navegar|me leva|me leve|volta|voltar')} ${PARA}`,
);

export const ADAPTER_WORDS = ['claude', 'codex', 'gemini', 'grok', 'cursor', 'shell', 'evu'] as const;
