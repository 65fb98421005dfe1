interface MenuClick extends Event {
  linkURL: string;
}
interface Menus {
  create(item: { id: string; title: string; contexts: string[] }): Promise<void>;
  addEventListener(type: 'click', listener: (event: MenuClick) => void): void;
}

/**
 * Runs in the window's page, on the element of a view: the browser's menu has all for a picture there, but nothing for a link.
 * `local` is how the addresses of this computer's files begin in a view.
 */
export const offerLinks = function (this: { contextMenus: Menus }, local: string): void {
  const title = document.documentElement.lang === 'en' ? 'Copy link address' : 'Copiar endereço do link';
  void this.contextMenus.create({ id: 'copyLink', title, contexts: ['link'] });
  this.contextMenus.addEventListener('click', ({ linkURL }) => {
    void navigator.clipboard.writeText(linkURL.replace(new RegExp(local), 'file:///'));
  });
};
