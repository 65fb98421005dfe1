import type { Tree } from './tree.ts';

export type Fields = ReturnType<typeof fields>;

/** Reads the fields of a document. */
export const fields = ({ get, contains, closest, hostAround, shadowOf, focused }: Tree) => {
  const isControl = (field: Element) => field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
  /** Where a person can write something that would be missed: also a date. Some editors are made by their style alone. */
  const takesText = (field: Element) =>
    field instanceof HTMLInputElement
      ? !/^(checkbox|radio|range|color|file|submit|button|image|reset)$/.test(field.type)
      : isControl(field) || getComputedStyle(field).getPropertyValue('-webkit-user-modify').startsWith('read-write');
  return {
    get,
    contains,
    closest,
    hostAround,
    shadowOf,
    isControl,
    takesText,
    textOf: (field: Element): string =>
      isControl(field) ? field.value : (get(field as HTMLElement, 'innerText') ?? ''),
    focused,
    /** In which something is written. */
    writtenIn: (event: Event): Element | undefined => {
      const [field] = event.composedPath();
      return event.isTrusted && field instanceof Element && takesText(field) ? field : undefined;
    },
    /** The entries for a field, for what it stands in and for what stands in it. */
    around: <T>(entries: Map<Element, T>, field: Element) =>
      [...entries.keys()].filter((other) => contains(other, field) || contains(field, other)),
  };
};
