export type Fields = ReturnType<typeof fields>;

/** Reads the fields of a document. */
export const fields = () => {
  /** The fields of a form hide its members, and named pictures those of the document: this asks the prototype. */
  const get = <T extends Node, K extends keyof T>(node: T, name: K): T[K] =>
    Reflect.get(Object.getPrototypeOf(node), name, node);
  const contains = (outer: Node, inner: Node) => Node.prototype.contains.call(outer, inner);
  const isControl = (field: Element) => field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
  /** Where a person can write something that would be missed: also a date. Some editors are made by their style alone. */
  const takesText = (field: Element) =>
    field instanceof HTMLInputElement
      ? !/^(checkbox|radio|range|color|file|submit|button|image|reset)$/.test(field.type)
      : isControl(field) || getComputedStyle(field).getPropertyValue('-webkit-user-modify').startsWith('read-write');
  return {
    get,
    contains,
    isControl,
    takesText,
    textOf: (field: Element): string =>
      isControl(field) ? field.value : (get(field as HTMLElement, 'innerText') ?? ''),
    focused: (): Element | null => {
      let element = get(document, 'activeElement');
      while (element && get(element, 'shadowRoot')?.activeElement) element = get(element, 'shadowRoot')!.activeElement;
      return element;
    },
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
