/** The words that several rules share, as pieces of patterns. */
import { COURTESIES } from '../../common/consent.ts';
import { any, maybe, normalizeHalvekText } from './text.ts';

export const ART_WORDS = 'the|a|an|o|os|as|um|uma|my|meu|minha|este|esta|esse|essa|this|that|current|atual';
export const ART = maybe(ART_WORDS);

const PARA = any('para|pra|pro');
export const OPEN_PT = 'abre|abrir|abra';
export const SHOW_PT = 'mostra|mostrar|mostre';
export const SELECT_PT = 'seleciona|selecionar|selecione';
export const CHANGE_PT = 'troca|trocar|troque|muda|mudar|mude';
export const CREATE = 'create|cria|criar|crie';
export const START_EN = 'start|launch|make|begin';
export const START_PT = 'inicia|iniciar|inicie|comeca|comecar|comece|lanca|lancar|lance|faz|fazer|faca';
export const START = `${START_EN}|${START_PT}`;
export const CLOSE = 'close|fecha|fechar|feche';
export const LIFECYCLE_VERBS = {
  missionPause: 'pause|hold|pausa|pausar|suspende|suspender',
  missionResume: 'resume|continue|unpause|retoma|retomar|retome|continua|continuar|despausa',
  missionAbort:
    'abort|cancel|stop|kill|aborta|abortar|aborte|cancela|cancelar|cancele|para|parar|pare|encerra|encerrar|interrompe|interromper',
  missionArchive: 'archive|arquiva|arquivar|arquive',
  missionDelete: 'delete|remove|erase|apaga|apagar|apague|exclui|excluir|exclua|deleta|deletar|remover|remova',
} as const;

/** Whoever says "Encerra a missão" may mean that its work is done, as when its maestro asks whether to close it. */
export const MAY_MEAN_DONE =
  /\b(?:encerr|finali[sz]|conclu|termin(?!a[lit])|acab|fech|clos|finish|complet|end\b|wrap)/i;

const ABORTS = new RegExp(`\\b(?:${LIFECYCLE_VERBS.missionAbort})\\b`);
/** Of words that a model has understood: whatever it made of others, the person may have meant less. */
export const surelyAborts = (words: string): boolean =>
  ABORTS.test(normalizeHalvekText(words)) && !MAY_MEAN_DONE.test(words);

/** Said around an order, and no part of it. */
export const POLITE = `${COURTESIES}|halvek`;
export const SWITCH_TO = `switch to|go to|${any('vai|va|ir|vamos', CHANGE_PT)} ${PARA}`;

export const OPT_NAV = maybe(
  SWITCH_TO,
  'goto|open|show|navigate to|take me to|exibe|exibir',
  OPEN_PT,
  SHOW_PT,
  `${any('navega|navegar|me leva|me leve|volta|voltar')} ${PARA}`,
);

export const ADAPTER_WORDS = ['claude', 'codex', 'gemini', 'grok', 'cursor', 'shell', 'evu'] as const;
