import { expect, test } from 'vitest';
import { OutputSniffer } from './sniff.ts';

const sniff = (...chunks: string[]) => {
  const sniffer = new OutputSniffer();
  return chunks
    .flatMap((chunk) => sniffer.read(chunk))
    .map(({ host, port, path, kind, label }) => `${host}:${port}${path} ${kind} ${label}`);
};

test.each([
  ['VITE v8 ready\n\n  ➜  Local:   http://localhost:5173/', 'localhost:5173/ web Front-end (Vite)'],
  ['VITE\na\nb\nc\nd\nLocal: http://localhost:5173/', 'localhost:5173/ web Front-end'],
  ['Network: http://192.168.1.20:5173/', '192.168.1.20:5173/ web Front-end (network)'],
  ['Uvicorn running on http://127.0.0.1:8000 (Press CTRL+C)', 'localhost:8000/ api API (Uvicorn)'],
  ['swagger\nDocs at http://localhost:3000/api-docs/.', 'localhost:3000/api-docs docs Swagger UI'],
  ['http://[::]:8080 and HTTP://[::1]:8080/.', 'localhost:8080/ unknown Service'],
  ['https://shop.local', 'shop.local:443/ unknown Service'],
  ['Server listening on port 3000', 'localhost:3000/ unknown Service'],
  ['Listening at 0.0.0.0:4000', 'localhost:4000/ unknown Service'],
  ['express listening on 4000', 'localhost:4000/ api API (Express)'],
  ['http://203.0.113.7:80/ https://example.com http://localhost:70000 http://localhost.example.com', undefined],
  ['import port 3000, then get ready', undefined],
  ['listening on 10.0.0.2', undefined],
])('%j', (output, found) => expect(sniff(`${output}\r\n`)).toEqual(found ? [found] : []));

test('output that is cut anywhere reads the same', () => {
  const output = '\x1b[32mVITE\x1b[39m\r\n\r\n Local: \x1b[36mhttp://localhost:\x1b[1m5173\x1b[22m/\x1b[39m\r\n';
  for (let at = 0; at < output.length; at++) {
    expect(sniff(output.slice(0, at), output.slice(at))).toEqual(['localhost:5173/ web Front-end (Vite)']);
  }
});
