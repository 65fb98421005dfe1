import { Check, Copy } from 'lucide-react';
import { Button, useCopy } from '../kit/index.ts';
import { useText } from './texts.ts';

export function CopyButton({ text }: { text: string }) {
  const t = useText();
  const { isCopied, copy } = useCopy();
  return (
    <Button size="xs" onClick={() => copy(text)}>
      {isCopied ? <Check className="icon icon-12" /> : <Copy className="icon icon-12" />}
      {t(isCopied ? 'bots.chat.copied' : 'bots.chat.copy')}
    </Button>
  );
}
