/** Which role takes which kind of task. */
import type { Recipe } from '@halvek/shared/domain/squad';

export const RECIPES: readonly Recipe[] = [
  { id: 'r-design', taskType: 'design', agentId: 'design-scout', notes: 'Visual direction and tokens.' },
  { id: 'r-impl', taskType: 'implementation', agentId: 'pilot', notes: 'New feature, high effort.' },
  { id: 'r-refactor', taskType: 'refactoring', agentId: 'refactorer', notes: 'Mechanical → cheap model.' },
  { id: 'r-security', taskType: 'security', agentId: 'security', notes: 'Mandatory gate before QA.' },
  { id: 'r-review', taskType: 'review', agentId: 'reviewer', notes: 'Gate before the merge.' },
  { id: 'r-docs', taskType: 'documentation', agentId: 'scribe', notes: 'Cheap, no heavy reasoning.' },
  { id: 'r-data', taskType: 'data', agentId: 'supabase-architect', notes: 'Schema, auth, migrations, RLS.' },
  {
    id: 'r-deploy',
    taskType: 'deployment',
    agentId: 'vercel-deployer',
    notes: 'Environments, builds, deploys, domains.',
  },
];
