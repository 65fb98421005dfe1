import type { PageCalls } from './contract.ts';

/**
 * Runs in every document before its own scripts. What lies over the whole window, the print dialog and the one for
 * security keys, comes only when the window's owner has answered this question. The page does not know it, and so cannot
 * ask it; but it can replace every built-in function, so all that is called later is taken here.
 */
export const askBeforeDialogs: PageCalls['askBeforeDialogs'] = (question) => {
  const { apply } = Reflect;
  const { toLowerCase } = String.prototype as { toLowerCase: () => string };
  const confirm = window.confirm.bind(window);
  const print = window.print.bind(window);
  const printIfAllowed = () => {
    if (confirm(question)) print();
  };
  window.print = printIfAllowed;

  const documents = Document.prototype as { execCommand: (command: string, ...values: unknown[]) => boolean };
  const { execCommand } = documents;
  documents.execCommand = function (command, showsDialog, value) {
    const name = `${command}`;
    if (apply(toLowerCase, name, []) !== 'print') return apply(execCommand, this, [name, showsDialog, value]);
    printIfAllowed();
    return true;
  };

  if (!window.isSecureContext) return;
  // The browser refuses them in a view. Without them, a page opens a file by a field, and saves one as a download.
  for (const name of ['showOpenFilePicker', 'showSaveFilePicker', 'showDirectoryPicker'])
    Reflect.deleteProperty(window, name);

  type Ask = (options?: { publicKey?: object; mediation?: string }) => Promise<unknown>;
  const container: Record<'create' | 'get', Ask> = CredentialsContainer.prototype as never;
  for (const name of ['create', 'get'] as const) {
    const ask = container[name];
    container[name] = async function (options) {
      const wish = { __proto__: null, ...options }; // read once: the page could answer otherwise the second time
      // No question of truth: `document.all` is an object that counts as false.
      const hasDialog = wish.publicKey !== undefined && wish.mediation !== 'conditional';
      if (hasDialog && !confirm(question)) throw new DOMException('The page is not shown.', 'NotAllowedError');
      return apply(ask, this, [wish]);
    };
  }
};

/** A function that the browser gives to this world alone. */
declare const prints: (nothing: string) => void;

/** Runs in every document, in a world of its own. A PDF prints without `window.print`, and tells only by this event. */
export const reportPrints: PageCalls['reportPrints'] = () => {
  addEventListener('beforeprint', ({ isTrusted }) => isTrusted && prints(''), { capture: true });
};
