import { HalvekCommand, type HalvekInterpretResult, MAX_HALVEK_COMMANDS } from '@halvek/shared/ipc/halvek';
import { z } from 'zod';

const LLM_CONFIDENCE = 0.9;

const Reply = z.object({
  commands: z
    .array(z.unknown())
    .default([])
    .transform((all) => all.slice(0, MAX_HALVEK_COMMANDS))
    .pipe(z.array(HalvekCommand)),
  say: z.string().trim().catch(''),
});

const stripCodeFence = (text: string) => /^```(?:json)?([^]*)```$/.exec(text)?.[1] ?? text;

/** One command that is not valid rejects the whole reply. */
export const parseLlmOutput = (content: string): HalvekInterpretResult | null => {
  try {
    return { ...Reply.parse(JSON.parse(stripCodeFence(content.trim()))), source: 'llm', confidence: LLM_CONFIDENCE };
  } catch {
    return null;
  }
};
