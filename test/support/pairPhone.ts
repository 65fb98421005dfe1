import { Phone, readQrCode } from '../peers/phone/phone.ts';
import { type App, until } from './window.ts';

/** The window as a camera sees it that is held close. The page only unpacks the screenshot. */
const scan = async (app: App) => {
  const area = await app.evaluate(`document.querySelector('.pairing img').getBoundingClientRect().toJSON()`);
  const { data } = await app.send('Page.captureScreenshot', { clip: { ...area, scale: 4 } });
  const { width, rgba } = await app.evaluate(`(async () => {
    const picture = await createImageBitmap(new Blob([Uint8Array.fromBase64('${data}')]));
    const context = new OffscreenCanvas(picture.width, picture.height).getContext('2d');
    context.drawImage(picture, 0, 0);
    const pixels = context.getImageData(0, 0, picture.width, picture.height);
    return { width: pixels.width, rgba: new Uint8Array(pixels.data.buffer).toBase64() };
  })()`);
  return readQrCode(Buffer.from(rgba, 'base64'), width);
};

/** As a person does it, with the phone in front of the screen. */
export const pairPhone = async (app: App, name: string): Promise<Phone> => {
  await app.click('Sync your phone');
  await app.sees('Check on your phone');
  const phone = new Phone((await until('the QR code', () => scan(app)))!);
  await app.sees(phone.fingerprint);
  await phone.claim(await app.evaluate(`document.querySelector('.pairing-code').innerText.replace(' ', '')`));
  await phone.hello(name);
  await app.sees(`Paired with ${name}`);
  await app.waitFor(`!document.querySelector('[role=dialog]')`);
  return phone;
};
