/** A change that the person has picked on their page, as a prompt for an agent. */
import type { Locale } from '@halvek/shared/texts/locale';
import { z } from 'zod';

const optionalText = z.string().optional();
const InspectorStyleValues = z.object({
  fontFamily: optionalText,
  fontSize: optionalText,
  color: optionalText,
  backgroundColor: optionalText,
});

export const InspectorIntent = z.object({
  source: optionalText,
  element: z.object({
    selector: z.string().min(1),
    tagName: z.string().min(1),
    text: optionalText,
    styles: InspectorStyleValues.optional(),
    rect: z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() }).optional(),
  }),
  changes: z
    .object({ text: optionalText, style: InspectorStyleValues.optional() })
    .refine(({ text, style }) => text !== undefined || style, '"changes" must include at least "text" or "style"'),
});
export type InspectorIntent = z.infer<typeof InspectorIntent>;

const WORDS = {
  en: {
    intro: 'Visual change requested via the Evu Studio inspector.',
    element: 'Element',
    selector: 'Selector',
    current: 'Current text',
    none: '(none)',
    changes: 'Requested changes:',
    text: 'Text',
    style: 'Style',
    apply:
      'Apply this change in the real source code for the component behind this element (not a live DOM edit) — locate the right file/component using the selector/text above.',
  },
  'pt-BR': {
    intro: 'Alteração visual solicitada pelo inspector do Evu Studio.',
    element: 'Elemento',
    selector: 'Seletor',
    current: 'Texto atual',
    none: '(nenhum)',
    changes: 'Mudanças solicitadas:',
    text: 'Texto',
    style: 'Estilo',
    apply:
      'Aplique essa mudança no código-fonte real do componente por trás deste elemento (não é uma edição manual no DOM ao vivo) — localize o arquivo/componente certo pelo seletor/texto acima.',
  },
};

export const composeInspectorPrompt = ({ element, changes }: InspectorIntent, locale: Locale): string => {
  const words = WORDS[locale];
  const styles = InspectorStyleValues.keyof().options.flatMap((name) =>
    changes.style?.[name] === undefined ? [] : `${name}: ${changes.style[name]}`,
  );
  return [
    words.intro,
    '',
    `${words.element}: ${element.tagName}`,
    `${words.selector}: ${element.selector}`,
    `${words.current}: ${element.text ?? words.none}`,
    '',
    words.changes,
    ...(changes.text === undefined ? [] : [`- ${words.text}: "${changes.text}"`]),
    ...(styles.length === 0 ? [] : [`- ${words.style}: ${styles.join(', ')}`]),
    '',
    words.apply,
  ]
    .join('\n')
    .replace(/(?![\n\t])\p{Cc}/gu, ''); // a page's text must not press keys in the terminal that it is typed into
};
