/** A text as a vector, without a model: its words and their runs of three letters are hashed into the dimensions. */
import { tokeniseText } from '../search/tokens.ts';

export const VECTOR_DIMS = 256;
const TRIGRAM_WEIGHT = 0.5;
const SIGN_SEED = 2_654_435_769;

const fnv1a = (text: string, seed: number): number => {
  let hash = 2_166_136_261 ^ seed;
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 16_777_619);
  return hash >>> 0;
};

/** A vector of length 1; all zeros for a text without a word. */
export const embedText = (text: string): Float32Array => {
  const vector = new Float32Array(VECTOR_DIMS);
  const add = (feature: string, weight: number) => {
    vector[fnv1a(feature, 0) % VECTOR_DIMS]! += fnv1a(feature, SIGN_SEED) % 2 ? weight : -weight;
  };
  for (const token of tokeniseText(text)) {
    add(token, 1);
    if (token.length < 3) continue;
    const wrapped = `#${token}#`;
    for (let at = 0; at < token.length; at++) add(wrapped.slice(at, at + 3), TRIGRAM_WEIGHT);
  }
  const norm = Math.hypot(...vector);
  return norm > 0 ? vector.map((value) => value / norm) : vector;
};
