/** Pictures are scaled and encoded by a page: the main process needs no library for it, and its loop stays free. */
import type { Session } from './connection.ts';

export interface JpegOptions {
  /** From 0 to 100. */
  quality: number;
  /** The height follows. Without it the picture keeps its own. */
  width?: number | undefined;
  /** Only a wider picture is scaled. */
  maxWidth?: number | undefined;
  /** For a picture that is kept as a file, and must lose nothing. */
  asPng?: boolean;
}

export interface Jpeg {
  bytes: Buffer;
  width: number;
  height: number;
}

/** An expression for the bytes of a PNG or JPEG file. */
export const pictureOf = (file: Uint8Array): string => `((text) => {
  const bytes = new Uint8Array(text.length);
  for (let at = 0; at < text.length; at++) bytes[at] = text.charCodeAt(at);
  return new Blob([bytes]);
})(atob('${Buffer.from(file).toString('base64')}'))`;

/** `picture` is an expression for anything that the page can make a bitmap of. Fails for what is none. */
export const encodeJpeg = async (page: Session, picture: string, options: JpegOptions): Promise<Jpeg> => {
  const { data, width, height } = await page.evaluate(`(async (source, options) => {
    const bitmap = await createImageBitmap(source);
    const width = Math.max(1, Math.round(Math.min(options.width ?? bitmap.width, options.maxWidth ?? Infinity)));
    const height = Math.max(1, Math.round((bitmap.height * width) / bitmap.width));
    const canvas = Object.assign(document.createElement('canvas'), { width, height });
    const context = canvas.getContext('2d', { alpha: false, willReadFrequently: true });
    context.imageSmoothingQuality = 'high';
    context.drawImage(bitmap, 0, 0, width, height);
    bitmap.close();
    return { data: canvas.toDataURL(options.asPng ? 'image/png' : 'image/jpeg', options.quality / 100), width, height };
  })(${picture}, ${JSON.stringify(options)})`);
  return { bytes: Buffer.from(data.slice(data.indexOf(',') + 1), 'base64'), width, height };
};
