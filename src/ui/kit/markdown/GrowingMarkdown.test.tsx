import { render } from '@testing-library/react';
import { expect, test } from 'vitest';
import { GrowingMarkdown } from './GrowingMarkdown.tsx';
import { Markdown } from './Markdown.tsx';

const section =
  '# Title\n\nWords **here**.\n\n- one\n\n- two\n\n  more of two\n\n```js\na\n\n\n# no title\n```\n\n    indented\n\n| a | b |\n|---|---|\n| 1 | 2 |\n\nSetext\n---\n\n';
const html = ({ innerHTML }: Element) => innerHTML.replaceAll('>\n<', '><');

test('a text that came in pieces looks as if it had come whole, and its first blocks are left alone', () => {
  const text = section.repeat(8);
  const { container, rerender } = render(<GrowingMarkdown text={text.slice(0, 600)} />);
  const first = container.firstElementChild;
  for (let end = 600; end < text.length; end += 7) rerender(<GrowingMarkdown text={text.slice(0, end)} />);
  rerender(<GrowingMarkdown text={text} />);
  expect(html(container)).toBe(html(render(<Markdown text={text} size="chat" />).container));
  rerender(<GrowingMarkdown text={text} isWhole />);
  expect(container.firstElementChild).toBe(first);
});

test.each([
  ['a link that is defined at the end', `[There][1]\n\n${section.repeat(4)}\n\n[1]: https://there.example`],
  ['another text than was written', 'Sorry.'],
])('at the end, %s is drawn as it must be', (_, text) => {
  const { container, rerender } = render(<GrowingMarkdown text={`[There][1]\n\n${section.repeat(3)}`} />);
  rerender(<GrowingMarkdown text={text} isWhole />);
  expect(html(container)).toBe(html(render(<Markdown text={text} size="chat" />).container));
});
