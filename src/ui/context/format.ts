import type { ContextProvenance } from '@halvek/shared/domain/contextEngine/knowledge';
import { roundHalfUp } from '@halvek/shared/values';

const orDash = (format: (value: number) => string) => (value: number | null) => (value === null ? '—' : format(value));

export const fmtScore = orDash((score) => score.toFixed(2));
export const fmtRate = orDash((rate) => `${roundHalfUp(rate * 100, 0)}%`);
export const fmtUsd = orDash((usd) => `$${usd.toFixed(2)}`);
export const fmtCount = (count: number | null, locale: string): string =>
  count === null ? '—' : Math.round(count).toLocaleString(locale);

export const fmtBytes = (bytes: number): string => {
  if (bytes < 1024) return `${bytes} B`;
  return bytes < 1024 ** 2 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`;
};

/** Of those that are there. */
export const avg = (values: readonly (number | null)[]): number | null => {
  const known = values.filter((value) => value !== null);
  return known.length > 0 ? known.reduce((sum, value) => sum + value) / known.length : null;
};

/** To the next tenth, within 0 and 1. */
export const stepConfidence = (confidence: number, step: -0.1 | 0.1): number =>
  Math.min(1, Math.max(0, roundHalfUp(confidence + step, 1)));

export const PROVENANCE_COLOR: Readonly<Record<ContextProvenance, string>> = {
  user: 'var(--accent)',
  maestro: 'var(--color-agent-claude)',
  project_md: 'var(--color-agent-codex)',
  report: 'var(--color-agent-gemini)',
  card_docs: 'var(--color-warn)',
  evidence: 'var(--color-dim)',
  pane: 'var(--color-dim)',
  distiller: 'var(--color-muted)',
  git: 'var(--color-muted)',
};
