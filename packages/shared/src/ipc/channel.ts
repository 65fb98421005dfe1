/** How a request from the UI to the main process is declared: one input and one output, checked on both sides. */
import type { z } from 'zod';

export const channel = <I extends z.ZodType, O extends z.ZodType>(input: I, output: O) => ({ input, output });
