/** A phone, with another NaCl than the app's and none of its code. */
import { createHash, randomBytes, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import jsQR from 'jsqr';
import sodium from 'libsodium-wrappers';
import { WebSocket } from 'ws';

await sodium.ready;

const encode = (bytes: Uint8Array) => sodium.to_base64(bytes, sodium.base64_variants.URLSAFE_NO_PADDING);
const decode = (text: string) => sodium.from_base64(text, sodium.base64_variants.URLSAFE_NO_PADDING);

/** The text of the QR code in a picture. */
export const readQrCode = (rgba: Uint8Array, width: number): string | undefined =>
  jsQR.default(new Uint8ClampedArray(rgba), width, rgba.length / 4 / width)?.data;

export class Phone {
  id = '';
  readonly keys = sodium.crypto_box_keypair();
  /** What it has read from the screen. */
  readonly qr: { v: 1; api: string; pid: string; ps: string; dpk: string; qn: string };
  readonly events: { e: string; d: any }[] = [];
  /** All replies, also those that nobody waits for any more. */
  readonly replies: { id: string; ok: boolean; data?: any; error?: { code: string; message: string } }[] = [];
  readonly #waiting = new Map<string, (reply: Phone['replies'][number]) => void>();
  readonly #sid = encode(randomBytes(16));
  readonly #lastSeqs = new Map<string, number>();
  #seq = 0;
  #token = '';
  #desktopId = '';
  #socket: WebSocket | undefined;

  constructor(uri: string) {
    this.qr = JSON.parse(sodium.to_string(decode(/^halvekevu:\/\/pair\?p=(.+)$/.exec(uri)![1]!)));
    if (Object.keys(this.qr).join() !== 'v,api,pid,ps,dpk,qn') throw new Error('The QR code has another form');
  }

  get publicKey(): string {
    return encode(this.keys.publicKey);
  }

  /** Of the desktop's key, for the person to compare. */
  get fingerprint(): string {
    const digest = createHash('sha512').update(decode(this.qr.dpk)).digest().subarray(0, 10);
    const bits = [...digest].map((byte) => byte.toString(2).padStart(8, '0')).join('');
    const letters = bits.replace(/.{5}/g, (five) => 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567'[Number.parseInt(five, 2)]!);
    return letters.match(/.{4}/g)!.join('-');
  }

  /** Tells the relay, which tells the desktop. */
  async claim(code: string): Promise<this> {
    const { accessToken, mobileDeviceId, desktop } = await this.#post('pairings/claim', {
      pairingId: this.qr.pid,
      pairingSecret: this.qr.ps,
      code,
      phonePublicKey: this.publicKey,
      deviceName: 'As the relay calls it',
      platform: 'android',
    });
    [this.#token, this.id, this.#desktopId] = [accessToken, mobileDeviceId, desktop.desktopId];
    await this.connect();
    return this;
  }

  async connect(): Promise<void> {
    const { ticket } = await this.#post('ws-tickets');
    this.#socket = new WebSocket(`${this.qr.api.replace('http', 'ws')}/v1/remote/ws?ticket=${ticket}`);
    this.#socket.on('error', () => {}).on('message', (data: Buffer) => this.#receive(JSON.parse(data.toString())));
    await once(this.#socket, 'message');
  }

  hello(deviceName = 'Pixel'): Promise<any> {
    return this.call('hello', { qn: this.qr.qn, deviceName, appVersion: '1.0' });
  }

  /** The result, or a failure such as "NOT_FOUND: Pane "p" not found." */
  async call(m: string, p: unknown = {}): Promise<any> {
    const id = randomUUID();
    const reply = new Promise<Phone['replies'][number]>((resolve) => this.#waiting.set(id, resolve));
    this.#socket!.send(JSON.stringify({ t: 'relay', to: this.#desktopId, ...this.seal({ k: 'req', id, m, p }) }));
    const { data, error } = await reply;
    if (error) throw new Error(`${error.code}: ${error.message}`);
    return data;
  }

  /** Sends a whole file, a few chunks at a time. The result is the upload's id. */
  async upload(name: string, mime: string, bytes: Uint8Array): Promise<string> {
    const { uploadId } = await this.call('upload.begin', { name, mime, size: bytes.length, kind: mime.split('/')[0] });
    const sent = [];
    for (let index = 0; index * 2 ** 18 < bytes.length; index++) {
      const data = encode(bytes.subarray(index * 2 ** 18, (index + 1) * 2 ** 18));
      if (sent.push(this.call('upload.chunk', { uploadId, index, data })) % 4 === 0) await Promise.all(sent);
    }
    await Promise.all(sent);
    return uploadId;
  }

  seal(body: object): { n: string; c: string } {
    const envelope = JSON.stringify({ v: 1, sid: this.#sid, seq: ++this.#seq, ts: Date.now(), dir: 'm2d', body });
    const nonce = randomBytes(24);
    return {
      n: encode(nonce),
      c: encode(sodium.crypto_box_easy(envelope, nonce, decode(this.qr.dpk), this.keys.privateKey)),
    };
  }

  /** The data of all events of one name so far. */
  heard(name: string): any[] {
    return this.events.filter(({ e }) => e === name).map(({ d }) => d);
  }

  #receive({ t, n, c }: { t: string; n: string; c: string }): void {
    if (t !== 'relay') return;
    const opened = sodium.crypto_box_open_easy(decode(c), decode(n), decode(this.qr.dpk), this.keys.privateKey);
    const { v, sid, seq, ts, dir, body } = JSON.parse(sodium.to_string(opened));
    const isNew = decode(sid).length === 16 && seq > (this.#lastSeqs.get(sid) ?? 0);
    if (v !== 1 || dir !== 'd2m' || !isNew || !Number.isInteger(ts))
      throw new Error('The desktop sealed a bad envelope');
    this.#lastSeqs.set(sid, seq);
    if (body.k === 'evt') return void this.events.push(body);
    this.replies.push(body);
    this.#waiting.get(body.id)?.(body);
  }

  async #post(path: string, body?: object): Promise<any> {
    const response = await fetch(`${this.qr.api}/v1/remote/${path}`, {
      method: 'POST',
      headers: body ? { 'content-type': 'application/json' } : { authorization: `Bearer ${this.#token}` },
      body: body ? JSON.stringify(body) : null,
    });
    const answer = (await response.json()) as any;
    if (!response.ok) throw new Error(answer.code);
    return answer;
  }
}
