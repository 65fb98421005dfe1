// A sample plug-in: docs/plugins.md explains it.
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { createInterface } from 'node:readline';

const send = (message) => console.log(JSON.stringify(message));
const FILES = { '/': ['index.html', 'text/html'], '/view.js': ['view.js', 'text/javascript'] };
const moves = [];
const streams = new Set();
let hello;

const server = createServer((request, response) => {
  // Every program of this machine can reach the port; only the app knows the token.
  if (request.headers.authorization !== `Bearer ${hello.host.viewToken}`) return response.writeHead(401).end();
  if (request.url === '/moves') {
    response.writeHead(200, { 'content-type': 'text/event-stream' }).flushHeaders();
    for (const move of moves) response.write(move);
    streams.add(response);
    return response.on('close', () => streams.delete(response));
  }
  const [file, type] = FILES[request.url] ?? [];
  if (!file) return response.writeHead(404).end();
  response.writeHead(200, { 'content-type': `${type}; charset=utf-8` }).end(readFileSync(`public/${file}`));
});

for await (const line of createInterface({ input: process.stdin })) {
  const message = JSON.parse(line);
  if (message.type === 'hello') {
    hello = message;
    server.listen(0, '127.0.0.1', () => send({ type: 'ready', http: { port: server.address().port } }));
  } else if (message.type === 'board.card_moved') {
    const text = `${hello.settings.prefix}: ${message.card.title} → ${message.to.title}`;
    send({ type: 'card.note', cardId: message.card.id, message: text });
    moves.push(`data: ${JSON.stringify(text)}\n\n`);
    for (const stream of streams) stream.write(moves.at(-1));
  }
}
process.exit(); // the app closes our input after its "shutdown"
