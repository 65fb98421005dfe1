import { expect, test } from 'vitest';
import { Workspace } from './workspace.ts';

test('a workspace of an earlier version loads, and its database stays read-only', () => {
  const stored = { id: 'w1', path: '/project', name: 'project', createdAt: 1, lastOpenedAt: 2 };
  expect(Workspace.parse(stored)).toStrictEqual({
    ...stored,
    skillReviewOfferedAt: null,
    figmaSources: [],
    supabaseConnections: [],
    vercelConnections: [],
  });
  const connection = {
    id: 's1',
    name: 'Shop',
    authMode: 'pat',
    personalAccessToken: '',
    organizationId: null,
    projectRef: null,
    notes: '',
  };
  const [loaded] = Workspace.parse({ ...stored, supabaseConnections: [connection] }).supabaseConnections;
  expect(loaded?.readOnly).toBe(true);
});
