import ReactMarkdown from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { chat, dense } from './elements.tsx';

export interface MarkdownProps {
  text: string;
  /** For cards and side panels, or for reading in a conversation. */
  size?: 'dense' | 'chat';
}

const plugins = [remarkGfm];

export function Rendered({ text, size = 'dense' }: MarkdownProps) {
  return (
    <ReactMarkdown remarkPlugins={plugins} components={size === 'chat' ? chat : dense}>
      {text}
    </ReactMarkdown>
  );
}
