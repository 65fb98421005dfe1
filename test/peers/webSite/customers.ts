/** A search, and a page with a note form for each of two customers. */
const customer = (name: string, id: number) =>
  `<title>${name}</title><h1>${name}</h1><form method="post" action="/customers/${id}/notes">
    <label>Note <textarea name="note"></textarea></label><button>Save note</button></form>`;

const search = `<form action="/found" onsubmit="sessionStorage.asked = this.q.value">
  <label>Customer <input name="q"></label><button>Search</button></form>`;

export const CUSTOMER_PAGES: Record<string, string> = {
  '/customers': `<title>Customers</title><a href="/help">Help</a>${search}`,
  '/found': `<title>Found</title><a href="/help">Help</a><ul></ul><script>
    for (const [id, name] of [[17, 'Maria Silva'], [18, 'Ana Costa']]) {
      if (name !== sessionStorage.asked) continue;
      document.querySelector('ul').innerHTML += '<li><a href="/customers/' + id + '">' + name + '</a>';
    }</script>`,
  '/customers/17': customer('Maria Silva', 17),
  '/customers/18': customer('Ana Costa', 18),
};
