/** Field helpers for records. They hide the places where zod counts or defaults otherwise than our records do. */
import { z } from 'zod';

type Bounds = [max: number] | [min: 0 | 1, max: number];

/**
 * Text of at most `max` UTF-16 units: `text(80)`, `text(1, 80)`. zod counts code points, so its own bound lets longer
 * texts with emoji through; it stays for the JSON Schema that tools publish.
 */
export const text = (...bounds: Bounds) => within(z.string(), bounds);
export const trimmedText = (...bounds: Bounds) => within(z.string().trim(), bounds);

const within = (schema: z.ZodString, bounds: Bounds) => {
  const [min, max] = bounds.length === 1 ? [0, bounds[0]] : bounds;
  return schema
    .min(min)
    .max(max)
    .refine((value) => value.length <= max, `Too big: expected at most ${max} characters`);
};

export const count = () => z.int().min(0);
/** Epoch milliseconds; `.int()` is added where a record demands whole ones. */
export const epochMs = () => z.number();

/** A record that stands whole inside an event, which neither side parses. */
export const whole = <T extends z.ZodType>(record: T) => record as unknown as z.ZodType<z.output<T>, z.output<T>>;

/** Parses every row by itself, so that a bad row costs that row alone; `onBad` keeps and reports it. */
export const parseEach = <T extends z.ZodType>(
  record: T,
  rows: readonly unknown[],
  onBad: (row: unknown, error: z.ZodError) => void,
): z.output<T>[] =>
  rows.flatMap((row) => {
    const { data, error } = record.safeParse(row);
    if (!error) return [data as z.output<T>];
    onBad(row, error);
    return [];
  });

/** For restoring a damaged record: the rows of a list that are valid by themselves. */
export const validRows = <T extends z.ZodType>(record: T) =>
  z
    .array(z.unknown())
    .catch([])
    .transform((rows) => parseEach(record, rows, () => {}));

type WithoutDefault<F> = F extends z.ZodDefault<infer Inner> | z.ZodPrefault<infer Inner> ? Inner : F;
/** The fields of a record for its patch: a patch must never invent a value. */
export const withoutDefaults = <S extends z.core.$ZodShape>(shape: S): { [K in keyof S]: WithoutDefault<S[K]> } =>
  Object.fromEntries(
    Object.entries(shape).map(([name, field]) => [
      name,
      field instanceof z.ZodDefault || field instanceof z.ZodPrefault ? field.unwrap() : field,
    ]),
  ) as never;
