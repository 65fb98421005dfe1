/** What the studio's routes accept. The first field that is wrong, in the order here, gives the refusal. */
import type { IncomingMessage } from 'node:http';
import path from 'node:path';
import { MAESTRO_PREFERENCE } from '@halvek/shared/domain/maestroBackend';
import { MissionMode } from '@halvek/shared/domain/mission';
import { ProjectStack } from '@halvek/shared/domain/projectStack';
import { z } from 'zod';
import { badRequest, readJsonBody } from '../http.ts';
import { CONTROL_ACTIONS } from './control.ts';

const MAX_BODY_BYTES = 256 * 1024;

export const MAESTRO_BACKENDS = [...MAESTRO_PREFERENCE, 'mock'] as const;

export const readBody = async <T>(request: IncomingMessage, schema: z.ZodType<T>, cap = MAX_BODY_BYTES): Promise<T> => {
  const result = schema.safeParse(await readJsonBody(request, cap));
  if (!result.success) throw badRequest(result.error.issues[0]!.message);
  return result.data;
};

const filled = (message: string) => z.string(message).min(1, message);
const required = (name: string) => {
  const message = `"${name}" is required and must not be empty.`;
  return z.string(message).regex(/\S/, message);
};
const text = (name: string) => z.string(`"${name}" must be a string.`).optional();
const flag = (name: string) => z.boolean(`"${name}" must be a boolean.`).default(false);
const oneOf = <T extends string>(name: string, values: readonly T[]) =>
  z.enum(values, `"${name}" must be one of ${values.join(', ')}.`);
const ids = (name: string) => {
  const message = `"${name}" must be an array of non-empty strings.`;
  return z.array(filled(message), message).default([]);
};

export const UploadBody = z.object({
  name: required('name'),
  mime: required('mime'),
  data: filled('"data" is required (base64, no data: prefix).'),
  missionId: text('missionId'),
});

/** In the one spelling by which the app knows a folder: else "/shop/" would be another project than "/shop". */
const folder = required('path')
  .refine(path.isAbsolute, '"path" must be absolute.')
  .transform((given) => path.resolve(given));

export const WorkspaceBody = z.object({ path: folder, name: text('name') });

export const MessageBody = z
  .object({ text: text('text').default(''), attachmentIds: ids('attachmentIds') })
  .refine((body) => body.text.trim() || body.attachmentIds.length > 0, '"text" or "attachmentIds" is required.');

export const ControlBody = z.object({ action: oneOf('action', CONTROL_ACTIONS) });

export const MissionBody = z.object({
  brief: required('brief'),
  workspaceId: text('workspaceId'),
  name: text('name'),
  mode: oneOf('mode', MissionMode.options).optional(),
  squadId: z.string('"squadId" must be a string or null.').nullable().default(null),
  maestro: oneOf('maestro', MAESTRO_BACKENDS).optional(),
  e2e: flag('e2e'),
  scheduled: flag('scheduled'),
  figmaSourceIds: ids('figmaSourceIds'),
  attachmentIds: ids('attachmentIds'),
  stack: z
    .custom(
      (stack) => ProjectStack.safeParse(stack).success,
      '"stack" must be {backend?, frontend?, mobile?, infra?, other?: string[]}.',
    )
    .transform((stack) => ProjectStack.parse(stack))
    .optional(),
  modelPool: ids('modelPool').transform((pool) => [...new Set(pool)]),
  agentModels: z
    .record(
      z.string(),
      filled('"agentModels" values must be non-empty model id strings.'),
      '"agentModels" must be an object mapping agent ids to model ids.',
    )
    .default({}),
});
export type MissionBody = z.infer<typeof MissionBody>;
