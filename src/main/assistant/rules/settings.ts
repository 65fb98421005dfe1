import { modelOptions } from '@halvek/shared/domain/modelCatalog';
import { type PhraseKey, say } from '../phrases.ts';
import { fuzzyKey } from './names.ts';
import { hit, refusal, type Rule } from './rule.ts';
import { any, maybe, maybeThen, type Sentence, whole } from './text.ts';
import { ADAPTER_WORDS, ART, CHANGE_PT } from './vocabulary.ts';

const SET = `set|change|switch|put|${CHANGE_PT}|coloca|colocar|coloque|define|definir|defina|altera|alterar|altere`;

const namesLanguage = whole(
  `${any(
    `${any(SET)} ${maybe('the|o|a')}${maybe('app|interface|ui')}${any('language|idioma|locale|lingua')} ${any('to|para|pra|em|for|in')} `,
    `${any('speak|talk|fala|fale|falar')} ${maybe('in|em')}`,
    `${any('language|idioma')} `,
  )}(?:(?<english>english|ingles|en)|portuguese|portugues|brazilian portuguese|pt-?br|pt)`,
);
export const ruleLocale: Rule = (clause) => {
  const found = namesLanguage(clause);
  const locale = found?.english ? 'en' : 'pt-BR';
  return found && hit(clause, { type: 'settingsSet', patch: { locale } }, `locale_${locale}`);
};

const ON = any(
  'turn on|switch on|enable|activate|start|liga|ligar|ligue|ativa|ativar|ative|habilita|habilitar|habilite',
);
const OFF = any(
  'turn off|switch off|disable|deactivate|desliga|desligar|desligue|desativa|desativar|desative',
  'desabilita|desabilitar|desabilite',
);
const toggle = (field: string, label: PhraseKey, words: string) => [
  { field, label, value: true, match: whole(`${ON} ${ART}(?:${words})`, `(?:${words}) (?:on|ligad[oa]|ativad[oa])`) },
  {
    field,
    label,
    value: false,
    match: whole(`${OFF} ${ART}(?:${words})`, `(?:${words}) (?:off|desligad[oa]|desativad[oa])`),
  },
];
const TOGGLES = [
  ...toggle(
    'translateToEnglish',
    'f_translate',
    '(?:translation|translate)(?: to (?:the )?english)?|traducao(?: para (?:o )?ingles)?|traduzir(?: para ingles)?|tradutor',
  ),
  ...toggle(
    'maestroVoiceEnabled',
    'f_halvek',
    'halvek|narration|narracao|maestro voice|voz do maestro|maestro speech|fala do maestro|tts',
  ),
  ...toggle(
    'voiceEnabled',
    'f_voice',
    'voice input|voice|dictation|ditado|microphone|microfone|mic|voz|speech input|entrada de voz',
  ),
];
export const ruleSettingsToggle: Rule = (clause) => {
  const found = TOGGLES.find(({ match }) => match(clause));
  if (!found) return null;
  const { field, label, value } = found;
  const name = say(clause.lang, label);
  return hit(clause, { type: 'settingsSet', patch: { [field]: value } }, value ? 'settingsOn' : 'settingsOff', {
    name,
  });
};

type ReadValue = (said: Sentence) => string | undefined;
const asSaid: ReadValue = ({ raw }) => raw;
/** The first word of each row is the value, and the others are ways to say it. */
const among =
  (...rows: string[]): ReadValue =>
  ({ text }) =>
    rows.map((row) => row.split('|')).find((words) => words.includes(text))?.[0];
/** By its name or id. Whatever else has several words describes one, and is no value. */
const asModel: ReadValue = ({ raw }) => {
  const key = (name: string) => fuzzyKey(name).replaceAll(' ', '');
  const said = key(raw);
  const known = modelOptions().find(({ id, label }) => [id, label].some((name) => key(name) === said));
  return known?.id ?? (raw.includes(' ') ? undefined : raw);
};
const withDefault = (words: string) => `${maybe('default')}${any(words)}${maybeThen('padrao')}`;
const ofMaestro = (words: string) => `${maybe('maestro')}${any(words)}${maybeThen('do maestro')}`;
const setting = (field: string, label: PhraseKey, words: string, read: ReadValue) => ({
  field,
  label,
  read,
  match: whole(
    `${any(SET, 'use|select|usa|usar|seleciona|selecionar')} ${ART}${words} ${maybe('to|for|as|para|pra|como|em')}(?<value>.+)`,
  ),
});
const VALUES = [
  setting('defaultAdapter', 'f_adapter', withDefault('adapter|adaptador|agent|agente|cli'), among(...ADAPTER_WORDS)),
  setting('maestroModel', 'f_model', ofMaestro('model|modelo'), asModel),
  setting(
    'defaultEffort',
    'f_effort',
    withDefault('effort level|effort|esforco|nivel de esforco'),
    among('low|baixo|baixa', 'medium|medio|media', 'high|alto|alta'),
  ),
  setting('defaultEngine', 'f_engine', withDefault('engine|motor'), among('real', 'mock')),
  // Before the maestro itself, which would take "voice to ash" for its value.
  setting('maestroVoiceName', 'f_voiceName', ofMaestro('voice name|voice|voz'), asSaid),
  setting(
    'maestro',
    'f_maestro',
    `maestro${maybeThen('backend')}`,
    among('auto|automatic|automatico', 'claude-code|claude|claude code', 'codex', 'gemini', 'grok', 'cursor', 'mock'),
  ),
];
export const ruleSettingsValue: Rule = (clause) => {
  for (const { field, label, read, match } of VALUES) {
    const said = match(clause)?.value;
    if (!said) continue;
    const value = read(said);
    if (!value) return refusal(clause, 'unknown');
    const name = say(clause.lang, label);
    return hit(clause, { type: 'settingsSet', patch: { [field]: value } }, 'settingsSet', { name, value });
  }
  return null;
};
