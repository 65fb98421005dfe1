/** The sidecar protocol: one JSON object on each line, both ways, and no replies. */
import { randomUUID } from 'node:crypto';
import type { PluginIntegrationLogLevel } from '@halvek/shared/domain/plugin';
import { cutText } from '@halvek/shared/values';
import { objectOf, parseObject, textOf } from '../../common/jsonFields.ts';

export const PROTOCOL_VERSION = 1;
const MAX_LINE_CHARS = 500;
export const [MIN_VIEW_PORT, MAX_VIEW_PORT] = [1024, 65_535];

export type SidecarMessage =
  /** `port` is undefined when none was announced, and null for one that cannot be used. */
  | { type: 'ready'; name: string; port: number | null | undefined }
  | { type: 'log'; level: PluginIntegrationLogLevel; message: string }
  | { type: 'card.note' | 'card.link'; cardId: string; note: string }
  | { type: 'resync'; missionId: string | undefined };

export const cutLine = (text: string) => (text.length > MAX_LINE_CHARS ? `${cutText(text, MAX_LINE_CHARS)}…` : text);

export const encode = (message: { type: string }): string =>
  `${JSON.stringify({ v: PROTOCOL_VERSION, id: randomUUID(), at: Date.now(), ...message })}\n`;

const asText = (value: unknown, absent = ''): string =>
  value === undefined || value === null ? absent : (textOf(value) ?? JSON.stringify(value));

const parseViewPort = (port: unknown) =>
  typeof port === 'number' && Number.isInteger(port) && port >= MIN_VIEW_PORT && port <= MAX_VIEW_PORT ? port : null;

/** Whatever is not a message goes into the log as it is. */
export const decode = (line: string): SidecarMessage => {
  const given = (line.startsWith('{') && parseObject(line)) || {};
  const { type, level } = given;
  const message = asText(given.message);
  switch (type) {
    case 'ready':
      return {
        type,
        name: asText(given.name),
        port: given.http ? parseViewPort(objectOf(given.http).port) : undefined,
      };
    case 'log':
      return { type, level: level === 'warn' || level === 'error' ? level : 'info', message };
    case 'error':
      return { type: 'log', level: 'error', message };
    case 'card.note':
      return { type, cardId: asText(given.cardId), note: cutLine(message) };
    case 'card.link':
      return {
        type,
        cardId: asText(given.cardId),
        note: cutLine(`🔗 ${asText(given.label, 'link')}: ${asText(given.url)}`),
      };
    case 'resync':
      return { type, missionId: asText(given.missionId) || undefined };
    default:
      return { type: 'log', level: 'info', message: line };
  }
};
