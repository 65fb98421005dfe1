import type { PromptExtras } from './systemPrompt.ts';

/** With these, no section of the prompt is left out. */
export const everything: PromptExtras = {
  figma: [
    { serverName: 'figma', name: 'Shop', mode: 'token', fileUrls: ['https://f/1', 'https://f/2'], notes: 'Dark' },
    { serverName: 'figma-2', name: 'App', mode: 'remote', fileUrls: [], notes: '' },
  ],
  supabase: [{ serverName: 'supabase', name: 'Data', readOnly: true, projectRef: null, notes: '' }],
  vercel: [
    {
      serverName: 'vercel',
      name: 'Web',
      authMode: 'oauth',
      authorized: false,
      projectId: 'p1',
      teamId: 't1',
      notes: '',
    },
  ],
  contextEngine: true,
  decisionEngine: true,
  mission: { modelPool: ['opus', 'sonnet'], agentModels: { pilot: 'opus' } },
  defaultAdapter: 'codex',
  backend: 'codex',
};
