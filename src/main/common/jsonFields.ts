/** Reads the CLIs' events, whose fields may be missing or of another type in the next version. */
export type JsonObject = Readonly<Record<string, unknown>>;

export const isObject = (value: unknown): value is JsonObject => typeof value === 'object' && value !== null;
export const objectOf = (value: unknown): JsonObject => (isObject(value) ? value : {});
/** null for a text that holds no JSON object. */
export const parseObject = (text: string): JsonObject | null => {
  try {
    const value: unknown = JSON.parse(text);
    return isObject(value) ? value : null;
  } catch {
    return null;
  }
};
export const listOf = (value: unknown): JsonObject[] => (Array.isArray(value) ? value.filter(isObject) : []);
export const textOf = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined);
export const numberOf = (value: unknown): number | undefined =>
  Number.isFinite(value) ? (value as number) : undefined;
/** A count of tokens, which is never negative. */
export const countOf = (value: unknown): number => Math.max(0, numberOf(value) ?? 0);
/** A text or number as it is shown. */
export const shownOf = (value: unknown, missing = '?'): string =>
  textOf(value) ?? numberOf(value)?.toString() ?? missing;
