import type { PageCalls } from './contract.ts';

/**
 * Runs in every document, in its own world. What lies over the whole window, the print dialog and the one for security
 * keys, comes only when the window's owner has answered this question. The page does not know it, and so cannot ask it.
 */
export const askBeforeDialogs: PageCalls['askBeforeDialogs'] = (question) => {
  const confirm = window.confirm.bind(window);
  const print = window.print.bind(window);
  window.print = () => {
    if (confirm(question)) print();
  };

  if (!window.isSecureContext) return;
  type Ask = (options?: { publicKey?: object; mediation?: string }) => Promise<unknown>;
  const container: Record<'create' | 'get', Ask> = CredentialsContainer.prototype as never;
  for (const name of ['create', 'get'] as const) {
    const ask = container[name];
    container[name] = async function (options) {
      const hasDialog = options?.publicKey && options.mediation !== 'conditional';
      if (hasDialog && !confirm(question)) throw new DOMException('The page is not shown.', 'NotAllowedError');
      return ask.call(this, options);
    };
  }
};
