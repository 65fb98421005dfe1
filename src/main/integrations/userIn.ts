import { objectOf, textOf } from '../common/jsonFields.ts';

const firstOf = (record: unknown, ...fields: string[]): string | null =>
  fields.map((field) => textOf(objectOf(record)[field])).find(Boolean) ?? null;

/** The person's name in what each service answers about the holder of a token. */
export const userIn = {
  figma: (answer: unknown) => firstOf(answer, 'handle', 'email'),
  supabase: (answer: unknown) => firstOf(answer, 'username', 'primary_email', 'email'),
  vercel: (answer: unknown) => firstOf(objectOf(answer).user, 'username', 'email'),
};
