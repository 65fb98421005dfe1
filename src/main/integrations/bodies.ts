/** Fields of a request's body, with the words for a wrong one. */
import { z } from 'zod';

export const optionalText = (name: string) => z.string(`"${name}" must be a string when present.`).optional();
export const filledText = (message: string) => z.string(message).min(1, message);
