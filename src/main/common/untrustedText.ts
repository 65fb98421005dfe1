/** Makes text that others wrote (agents, pages, programs) safe to quote to a model. */
import { cutText } from '@halvek/shared/values';

/** What a reader does not see, and what could therefore hide a tag between its letters. */
const GAP = String.raw`[\s\p{Cc}\p{Cf}\p{Default_Ignorable_Code_Point}\p{Variation_Selector}]*`;

/** Around an answer of another agent. Quoted text must neither end this block nor open one. */
const TAG = 'delegation_result';
const SPELLED = Array.from(TAG).join(GAP);
const CLOSING_TAG = new RegExp(`<${GAP}(?:/${GAP})+${SPELLED}`, 'giu');
const OPENING_TAG = new RegExp(`<${GAP}${SPELLED}`, 'giu');

/** All but tab, line feed and carriage return. */
const CONTROLS = /[^\P{Cc}\t\n\r\x7f-\x9f]/gu;

export const neutralize = (text: string, limit = 24_000): string => {
  const safe = text.replace(CONTROLS, '').replace(CLOSING_TAG, `&lt;/${TAG}`).replace(OPENING_TAG, `&lt;${TAG}`);
  return safe.length > limit ? `${cutText(safe, limit)}\n… [truncated by Halvek Evu]` : safe;
};

/** A mark such as "[sources]" at the start of a line, by which our own texts to a model are divided. */
const UNSEEN = String.raw`[\s\p{Cc}\p{Cf}\p{Default_Ignorable_Code_Point}\p{Variation_Selector}]`;
const BEFORE = String.raw`[${UNSEEN}--[\n\r\u2028\u2029]]*`;
const BETWEEN = String.raw`[${UNSEEN}--[\n\r\u2028\u2029\x20]]*`;
const SECTION = new RegExp(
  String.raw`^(${BEFORE})\[(?=${BETWEEN}[A-Za-z](?:${BETWEEN}[A-Za-z0-9 _\-]){0,30}${BETWEEN}\])`,
  'gmv',
);

/** Quoted text must not look like a section of ours either. */
export const defangSections = (text: string): string => text.replace(SECTION, '$1［');
