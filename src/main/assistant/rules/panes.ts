import { HALVEK_GRID_LAYOUTS } from '@halvek/shared/domain/assistantVocabulary';
import { hit, refusal, type Rule } from './rule.ts';
import { any, maybe, maybeThen, whole } from './text.ts';
import { ADAPTER_WORDS, ART, CREATE, OPEN_PT } from './vocabulary.ts';

const PANE_NOUN = any('pane|panel|terminal|shell|console|painel');
const ADAPTER = any(...ADAPTER_WORDS);

const GRID_VERB = any('set|change|use|muda|mudar|mude|troca|trocar|coloca|colocar|usa|usar|define|definir');
const gridFirst = whole(
  `(?:${GRID_VERB} ${maybe('the|a|o')})?${any('grid|grade|layout|grid layout|layout da grade|split')} ?` +
    `${any('to|para|pra|em|de|of|in')}? ?(?<columns>\\d) ?(?:x|by|por|×|\\*) ?(?<rows>\\d)`,
);
const sizeFirst = whole('(?<columns>\\d) ?(?:x|by|por|×) ?(?<rows>\\d) (?:grid|grade|layout)');
export const ruleGrid: Rule = (clause) => {
  const found = gridFirst(clause) ?? sizeFirst(clause);
  if (!found) return null;
  const layout = HALVEK_GRID_LAYOUTS.find((known) => known === `${found.columns!.text}x${found.rows!.text}`);
  return layout
    ? hit(clause, { type: 'gridLayout', layout }, 'gridLayout', { value: layout })
    : refusal(clause, 'unknown');
};

const opensPane = whole(
  `${any('open|add|start|new|spawn|adiciona|adicionar|adicione|novo|nova|mais um|mais uma|another|outro|outra', CREATE, OPEN_PT)} ` +
    `${ART}${maybe('new|novo|nova')}(?:(?<before>${ADAPTER}) )?${PANE_NOUN}` +
    `(?: (?:${any('with|com|de|do|of|for')} ${maybe('the|o')})?(?<after>${ADAPTER}))?`,
);
export const rulePaneCreate: Rule = (clause) => {
  const found = opensPane(clause);
  const adapter = ADAPTER_WORDS.find((word) => word === (found?.before ?? found?.after)?.text) ?? null;
  return found && hit(clause, { type: 'paneCreate', adapter }, 'paneCreate');
};

const FOCUSED = 'focused|active|current|focado|ativo|atual';
const closesPane = whole(
  `${any('close|kill|remove|fecha|fechar|feche|encerra|encerrar|mata|matar|remover')} ${ART}${maybe(FOCUSED)}${PANE_NOUN}${maybeThen(FOCUSED)}`,
);
export const rulePaneClose: Rule = (clause) =>
  closesPane(clause) && hit(clause, { type: 'paneClose', paneId: null }, 'paneClose');
