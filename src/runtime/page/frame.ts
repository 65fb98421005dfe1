/** Adds a `<controlledframe>`, which the types of the browser do not know. */
export const addFrame = (attributes: object): HTMLElement => {
  const element: HTMLElement & { dialog?: object } = document.createElement('controlledframe');
  Object.assign(element, attributes);
  element.style.cssText = 'position: fixed; opacity: 0';
  element.addEventListener('dialog', (event) => {
    event.preventDefault();
    element.dialog = Reflect.get(event, 'dialog'); // the browser answers "no" as soon as nothing holds this
  });
  element.addEventListener('loadabort', (event) => event.preventDefault()); // else the whole address goes to our log
  document.body.append(element);
  return element;
};
