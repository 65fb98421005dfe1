import { z } from 'zod';

/** What a board column stands for, whatever its title. Security is checked before QA. */
export const BoardColumnRole = z.enum(['backlog', 'dev', 'sec_wait', 'sec_test', 'qa_wait', 'qa_test', 'bug', 'done']);
export type BoardColumnRole = z.infer<typeof BoardColumnRole>;

/** The columns in which another agent checks the card; its assignee there is the reviewer. */
export const GATE_COLUMN_ROLES: readonly (BoardColumnRole | null)[] = ['qa_wait', 'qa_test', 'sec_wait', 'sec_test'];

/** Titles in English and Portuguese, without accents. The first match wins. What is "Pronto para" something is not yet "Pronto". */
const TITLES: readonly [BoardColumnRole, RegExp][] = [
  [
    'sec_wait',
    /\b(waiting|awaiting|ready|pending)\b.*\bsecurity\b|\baguardando\b.*\bseguranca\b|\bfila de seguranca\b|\bpronto (para|pra) seguranca\b|\bsecurity queue\b/,
  ],
  ['sec_test', /\b(analise|auditoria|revisao) de seguranca\b|\bsecurity (review|audit|analysis)\b/],
  [
    'qa_wait',
    /\b(waiting|awaiting|ready|pending)\b.*\b(qa|test|review)\b|\baguardando\b|\bpronto (para|pra) (qa|teste|revisao)\b|\bqa (queue|pending)\b/,
  ],
  [
    'qa_test',
    /\bem teste\b|\bin test(ing)?\b|\btesting\b|\bunder (test|review)\b|\bin review\b|\bem revisao\b|\bqa\b|\btestando\b/,
  ],
  ['bug', /\bbugs?\b|\bfailed\b|\bfalhou\b|\breprovad[oa]\b|\bdefeitos?\b/],
  [
    'done',
    /\bdone\b|\bconcluid[oa]s?\b|\bfinalizad[oa]s?\b|\bfeito\b|\bpronto\b(?!\W*(para\b|pr[ao]\b|p\/))|\bcompleted?\b|\bfinished\b|\bentregue\b/,
  ],
  ['backlog', /\bbacklog\b|\bto ?do\b|\ba fazer\b|\bpendente\b/],
  [
    'dev',
    /\bem (desenvolvimento|andamento|progresso|execucao)\b|\bin (development|progress)\b|\bdoing\b|\bdev\b|\bdesenvolvendo\b|\bwip\b|\bfazendo\b/,
  ],
];

export const inferColumnRole = (title: string): BoardColumnRole | null => {
  const plain = title
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .trim();
  return TITLES.find(([, pattern]) => pattern.test(plain))?.[0] ?? null;
};

/** The declared role, or the one that the title tells. Read roles through this: older columns have none stored. */
export const columnRole = (column: { title: string; role?: BoardColumnRole | null | undefined }) =>
  column.role ?? inferColumnRole(column.title);
