import { once } from 'node:events';
import { createServer, get, type IncomingMessage } from 'node:http';
import { type AddressInfo, createServer as createTcpServer } from 'node:net';
import { gzipSync } from 'node:zlib';
import { expect, onTestFinished, test } from 'vitest';
import { fetchPicture, isPrivateAddress, readPicture } from './pictures.ts';

test.each([
  ['93.184.216.34', false],
  ['2606:2800:220:1::1', false],
  ['::ffff:93.184.216.34', false],
  ['127.0.0.2', true],
  ['10.1.2.3', true],
  ['172.31.0.1', true],
  ['169.254.169.254', true],
  ['::1', true],
  ['::', true],
  ['::ffff:127.0.0.1', true],
  ['::ffff:7f00:1', true],
  ['fd00::1', true],
])('%s is private: %s', (address, expected) => expect(isPrivateAddress(address)).toBe(expected));

test('a service on this machine hears nothing, whatever it is called', async () => {
  let heard = 0;
  const server = createTcpServer((socket) => (heard++, socket.destroy())).listen(0);
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  for (const host of ['localhost', '127.0.0.1', '2130706433', '[::1]', '[::ffff:127.0.0.1]']) {
    await expect(fetchPicture(`https://${host}:${port}/a.png`)).rejects.toThrow('private network');
  }
  expect(heard).toBe(0);
});

test.each(['gzip', 'identity'])('a picture without end is given up: %s', async (encoding) => {
  const piece = Buffer.alloc(2 ** 20);
  const server = createServer((_, response) => {
    response.setHeader('Content-Encoding', encoding);
    if (encoding === 'gzip') return response.end(gzipSync(Buffer.alloc(21 * 2 ** 20)));
    const goOn = () => {
      while (response.write(piece));
      response.once('drain', goOn);
    };
    return goOn();
  }).listen(0, '127.0.0.1');
  onTestFinished(() => (server.close(), server.closeAllConnections()));
  await once(server, 'listening');
  const [response] = await once(get({ port: (server.address() as AddressInfo).port }), 'response');
  await expect(readPicture(response as IncomingMessage)).rejects.toThrow(/too large|larger than/);
});
