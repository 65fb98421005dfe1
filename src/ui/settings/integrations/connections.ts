/** Design sources and connections as the settings edit them. A press makes one, stored at once under a free name. */
import type { FigmaSource, SupabaseConnection, VercelConnection } from '@halvek/shared/domain/integrations';
import { createSequence } from '../../store/settings.ts';

/** Every change sends a whole record or list. A test waits for them too: it tries what is stored. */
export const inSequence = createSequence();

/** "Figma 2", when the first is taken. */
export const nextIntegrationName = (existing: readonly { name: string }[], base: string): string => {
  const taken = new Set(existing.map(({ name }) => name));
  for (let number = 1; ; number++) {
    const name = `${base} ${number}`;
    if (!taken.has(name)) return name;
  }
};

export const newFigmaSource = (existing: readonly FigmaSource[]): FigmaSource => ({
  id: crypto.randomUUID(),
  name: nextIntegrationName(existing, 'Figma'),
  mode: 'token',
  personalAccessToken: '',
  fileUrls: [],
  notes: '',
});

export const newSupabaseConnection = (existing: readonly SupabaseConnection[]): SupabaseConnection => ({
  id: crypto.randomUUID(),
  name: nextIntegrationName(existing, 'Supabase'),
  authMode: 'pat',
  personalAccessToken: '',
  organizationId: null,
  projectRef: null,
  readOnly: true,
  notes: '',
});

export const newVercelConnection = (existing: readonly VercelConnection[]): VercelConnection => ({
  id: crypto.randomUUID(),
  name: nextIntegrationName(existing, 'Vercel'),
  authMode: 'token',
  accessToken: '',
  teamId: null,
  projectId: null,
  projectName: null,
  notes: '',
});

/** One link a line. */
export const linksOf = (text: string): string[] =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
