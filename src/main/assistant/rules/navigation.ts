import { HALVEK_SCREENS } from '@halvek/shared/domain/assistantVocabulary';
import { hit, type Rule } from './rule.ts';
import { any, maybe, maybeThen, whole } from './text.ts';
import { ART, OPEN_PT, OPT_NAV, SHOW_PT } from './vocabulary.ts';

const NAME = '(?:halvek[, ]+)?';
const TRAIL = maybeThen('screen|page|tab|tela|pagina|aba|section|secao');
const LEAD = `(?:${any('screen|page|tela|pagina|secao|section')} ${maybe('of|de|da|do|das|dos')})?`;

const asksHelp = whole(
  `${NAME}${any(
    'help|ajuda|socorro|me ajuda|what can you do|list (?:the )?commands',
    'o que voce (?:(?:pode|sabe|consegue) fazer|faz)|quais (?:sao )?os comandos',
  )}(?: me)?`,
);
export const ruleHelp: Rule = (clause) => asksHelp(clause) && hit(clause, { type: 'help' }, 'help');

const asksSilence = whole(
  `${NAME}${any(
    'stop|shut up|silence|quiet|be quiet|enough|shh+',
    'para|pare|parar|chega|silencio|cala a boca|cala boca|fica quieto|quieto',
  )} ?${any('talking|falar|de falar|a narracao|the narration|narration|narracao|halvek|ai')}?`,
);
export const ruleStop: Rule = (clause) =>
  asksSilence(clause) && hit(clause, { type: 'stopNarration' }, 'stopNarration');

const movesSidebar = whole(
  `${any(
    'toggle|hide|show|open|close|collapse|expand|alterna|alternar|esconde|esconder|esconda|oculta|ocultar|oculte',
    'fecha|fechar|feche|recolhe|recolher|expande|expandir',
    SHOW_PT,
    OPEN_PT,
  )} ${maybe('the|a|o')}${any('sidebar|side bar|barra lateral|menu lateral|lateral')}`,
);
export const ruleSidebar: Rule = (clause) =>
  movesSidebar(clause) && hit(clause, { type: 'sidebarToggle' }, 'sidebarToggle');

const TAB = any('tab|aba');
const BOARD = any('board|quadro|kanban');
const SKILLS = any('skills?|habilidades');
const TABS = [
  ['board', whole(`${OPT_NAV}${ART}${any(BOARD, 'cards|cartoes')}${TRAIL}`, `${TAB} ${maybe('do|de|of')}${BOARD}`)],
  [
    'terminals',
    whole(
      `${OPT_NAV}${ART}${any('terminals?|terminais|panes?|consoles?|shells?')}${TRAIL}`,
      `${TAB} ${maybe('dos|de|of')}${any('terminals|terminais')}`,
    ),
  ],
  [
    'skills',
    whole(
      `${OPT_NAV}${ART}${SKILLS} ${TAB}`,
      `${OPT_NAV}${ART}${TAB} ${maybe('of|de|das|dos')}${SKILLS}`,
      `${SKILLS} ${any('of the|da|do')} ${any('mission|missao|cockpit')}`,
    ),
  ],
] as const;
export const ruleCockpitTab: Rule = (clause) => {
  const tab = TABS.find(([, names]) => names(clause))?.[0];
  return tab ? hit(clause, { type: 'cockpitTab', tab }, `tab_${tab}`) : null;
};

const SCREEN_WORDS = {
  home: 'home|inicio|start|principal|main screen|tela inicial|dashboard',
  cockpit: 'cockpit|missions|missoes',
  squads: 'squads?|new mission|nova missao|create mission|criar missao|cria missao',
  settings: 'settings?|configuracoes|configuracao|configs?|preferences|preferencias|ajustes|options|opcoes',
  marketplace: 'marketplace|market|loja|store',
  skills: SKILLS,
  memory: 'memory|memorias?|memories',
};
const SCREENS = HALVEK_SCREENS.map(
  (screen) => [screen, whole(`${OPT_NAV}${ART}${LEAD}${ART}${any(SCREEN_WORDS[screen])}${TRAIL}`)] as const,
);
export const ruleNavigate: Rule = (clause) => {
  const screen = SCREENS.find(([, names]) => names(clause))?.[0];
  return screen ? hit(clause, { type: 'navigate', screen }, `navigate_${screen}`) : null;
};
