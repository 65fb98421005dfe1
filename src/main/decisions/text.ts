/** Texts that a model or a person wrote, made safe to send to the decision engine and cut to size. */
import { peerText } from '../common/untrustedText.ts';

/** In characters. */
export const MAESTRO_CAPS = {
  title: 200,
  description: 1200,
  taskType: 80,
  agentName: 120,
  agentDescription: 200,
  modelBestFor: 320,
  summary: 2000, // and as many bytes
  needsDecision: 800,
  acceptanceItem: 300,
};
export const MAESTRO_ACCEPTANCE_CAP = 6;

/** Only real criteria, the first ones. */
export const maestroAcceptance = (items: unknown): string[] =>
  (Array.isArray(items) ? items : [])
    .filter((item) => typeof item === 'string')
    .map((item) => peerText(item, MAESTRO_CAPS.acceptanceItem).trim())
    .filter(Boolean)
    .slice(0, MAESTRO_ACCEPTANCE_CAP);

/** In UTF-8, as the limits of the service count. */
export const byteLength = (value: unknown): number =>
  Buffer.byteLength(typeof value === 'string' ? value : (JSON.stringify(value) ?? ''));

export const clampBytes = (text: string, limit: number): string => {
  let cut = text;
  while (byteLength(cut) > limit) cut = cut.slice(0, -8);
  return cut;
};
