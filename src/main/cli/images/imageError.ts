import type { ImageErrorCode } from '@halvek/shared/domain/image';

/** Why there is no picture: the agent that asked for it gets code and message. */
export class ImageError extends Error {
  override readonly name = 'ImageError';
  readonly code: ImageErrorCode;

  constructor(code: ImageErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

export const canceled = (message = 'image generation was canceled'): ImageError =>
  new ImageError('image/canceled', message);
