const list = document.querySelector('ol');
const moves = new EventSource('/moves');
moves.onopen = () => list.replaceChildren();
moves.onmessage = ({ data }) =>
  list.append(Object.assign(document.createElement('li'), { textContent: JSON.parse(data) }));
