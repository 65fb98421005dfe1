export type Tree = ReturnType<typeof tree>;

/**
 * The page as it is drawn: what an open shadow root holds stands in its host, and what fills a slot stands in that slot. Its
 * own `closest`, `contains` and `activeElement` end at each shadow root.
 */
export const tree = () => {
  /** The fields of a form hide its members, and named pictures those of the document: this asks the prototype. */
  const get = <T extends Node, K extends keyof T>(node: T, name: K): T[K] =>
    Reflect.get(Object.getPrototypeOf(node), name, node);
  /** Also of a frame's document, which has classes of its own. */
  const isElement = (node: Node): node is Element => get(node, 'nodeType') === 1;
  const shadowOf = (element: Element): ShadowRoot | null => get(element, 'shadowRoot');
  const rootOf = (node: Node): Node => Node.prototype.getRootNode.call(node);
  const isShadow = (root: Node): root is ShadowRoot => get(root, 'nodeType') === Node.DOCUMENT_FRAGMENT_NODE;
  const hostAround = (node: Node): Element | null => {
    const root = rootOf(node);
    return isShadow(root) ? root.host : null;
  };

  const parentOf = (node: Node): Element | null => {
    const parent = get(node, 'parentElement');
    if (!parent) return hostAround(node);
    return (shadowOf(parent) && get(node as Element, 'assignedSlot')) || parent;
  };
  const partsOf = (node: Node): Node[] => {
    const shadow = isElement(node) ? shadowOf(node) : null;
    const assigned = get(node as Element, 'localName') === 'slot' ? (node as HTMLSlotElement).assignedNodes() : [];
    return assigned.length > 0 ? assigned : [...get(shadow ?? node, 'childNodes')];
  };
  const closest = (element: Element, selector: string): Element | null => {
    let at: Element | null = element;
    while (at && !Element.prototype.matches.call(at, selector)) at = parentOf(at);
    return at;
  };
  const contains = (outer: Node, inner: Node | null): boolean => {
    for (let at = inner; at; at = hostAround(at)) if (Node.prototype.contains.call(outer, at)) return true;
    if (!inner || !hostAround(outer) || !(outer as Element).matches('slot,:has(slot)')) return false;
    let at: Node | null = inner;
    while (at && at !== outer) at = parentOf(at);
    return at !== null;
  };
  const focused = (): Element | null => {
    let element = get(document, 'activeElement');
    for (let inner = element; inner; inner = shadowOf(inner)?.activeElement ?? null) element = inner;
    return element;
  };

  return { get, isElement, shadowOf, hostAround, parentOf, partsOf, closest, contains, focused };
};
