/** How the elements of markdown look, in the two sizes. */
import type { ReactNode } from 'react';
import type { Components } from 'react-markdown';
import { ExternalLink } from '../ExternalLink.tsx';
import { MarkdownImage } from './MarkdownImage.tsx';

type Tag =
  | 'h1'
  | 'h2'
  | 'h3'
  | 'h4'
  | 'h5'
  | 'h6'
  | 'p'
  | 'ul'
  | 'ol'
  | 'blockquote'
  | 'code'
  | 'pre'
  | 'th'
  | 'td'
  | 'hr'
  | 'strong';

interface ElementProps {
  node?: unknown;
  className?: string;
  children?: ReactNode;
}

/** The renderer hands on the element of the parsed text, which is no property of the page's element. */
const withoutNode = <T extends ElementProps>(props: T): T => ({ ...props, node: undefined });

/** A file path breaks at the edge of its box. The renderer's own class stays: it hides the heading of footnotes. */
const looks = (tag: Tag, look: string) => {
  const Element = tag as 'p';
  return function MarkdownElement(props: ElementProps) {
    return <Element {...withoutNode(props)} className={`wrap-break-word ${look} ${props.className ?? ''}`} />;
  };
};

/** A wide table scrolls in its box, and the pane keeps its width. */
const table = (look: string): Components['table'] =>
  function MarkdownTable(props) {
    return (
      <div className="my-2 overflow-x-auto first:mt-0 last:mb-0">
        <table {...withoutNode(props)} className={`w-full border-collapse ${look}`} />
      </div>
    );
  };

const flush = 'first:mt-0 last:mb-0';
const heading = `mt-3 mb-1 leading-tight font-semibold ${flush}`;
const chip = 'rounded-4 bg-base px-1 py-px font-mono text-ink';
const block = `my-2 overflow-x-auto border border-line bg-base font-mono text-muted [&>code]:bg-transparent [&>code]:p-0 [&>code]:text-inherit ${flush}`;
const cell = 'border border-line text-left';

export const dense: Components = {
  h1: looks('h1', `${heading} text-12 text-ink`),
  h2: looks('h2', `${heading} text-11 text-ink`),
  h3: looks('h3', `${heading} text-[10.5px] text-ink`),
  h4: looks('h4', `${heading} text-[10.5px] text-muted`),
  h5: looks('h5', `${heading} text-[10.5px] text-muted`),
  h6: looks('h6', `${heading} text-[10.5px] text-muted`),
  p: looks('p', `my-1.5 text-11 leading-relaxed text-muted ${flush}`),
  ul: looks('ul', `my-1.5 list-disc pl-4 text-11 text-muted [&_p]:my-0.5 ${flush}`),
  ol: looks('ol', `my-1.5 list-decimal pl-4 text-11 text-muted [&_p]:my-0.5 ${flush}`),
  blockquote: looks('blockquote', `my-2 border-l-2 border-accent pl-2 text-dim [&_p]:text-dim ${flush}`),
  code: looks('code', `${chip} text-10`),
  pre: looks('pre', `${block} rounded-4 p-2 text-10`),
  table: table('text-10'),
  th: looks('th', `${cell} bg-base px-1.5 py-1 font-semibold text-ink`),
  td: looks('td', `${cell} px-1.5 py-1 align-top text-muted`),
  a: (props) => <ExternalLink {...withoutNode(props)} className="text-accent underline underline-offset-2" />,
  strong: looks('strong', 'font-semibold text-ink'),
  hr: looks('hr', 'my-3 border-t border-line'),
  img: ({ src, alt }) => <MarkdownImage src={typeof src === 'string' ? src : ''} alt={alt ?? ''} />,
};

export const chat: Components = {
  ...dense,
  h1: looks('h1', `${heading} mt-5 text-18 text-ink`),
  h2: looks('h2', `${heading} mt-4 text-16 text-ink`),
  h3: looks('h3', `${heading} mt-4 text-14 text-ink`),
  h4: looks('h4', `${heading} mt-4 text-14 text-muted`),
  p: looks('p', `my-3 text-[length:inherit] leading-relaxed text-ink ${flush}`),
  ul: looks('ul', `my-3 list-disc space-y-1 pl-6 text-[length:inherit] leading-relaxed text-ink [&_p]:my-1 ${flush}`),
  ol: looks(
    'ol',
    `my-3 list-decimal space-y-1 pl-6 text-[length:inherit] leading-relaxed text-ink [&_p]:my-1 ${flush}`,
  ),
  blockquote: looks('blockquote', `my-3 border-l-2 border-accent pl-4 text-muted [&_p]:text-muted ${flush}`),
  code: looks('code', `${chip} text-12`),
  pre: looks('pre', `${block} my-3 rounded-8 p-3 text-12`),
  table: table('text-12'),
  th: looks('th', `${cell} bg-base px-2.5 py-1.5 font-semibold text-ink`),
  td: looks('td', `${cell} px-2.5 py-1.5 align-top text-muted`),
};
