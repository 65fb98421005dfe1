import type { SupabaseConnection } from '@halvek/shared/domain/integrations';
import { Database } from 'lucide-react';
import { Toggle } from '../../kit/index.ts';
import { connectSupabase, disconnectSupabase } from '../../store/workspaces.ts';
import { useText } from '../../texts.ts';
import { newSupabaseConnection } from './connections.ts';
import { IntegrationSection, type ProviderSpec } from './IntegrationSection.tsx';

const supabase: ProviderSpec<SupabaseConnection> = {
  name: 'supabase',
  Icon: Database,
  envVar: 'SUPABASE_ACCESS_TOKEN',
  tokenPlaceholder: 'sbp_…',
  authModes: [
    { value: 'pat', label: 'settings.integrations.supabase.authModePat' },
    { value: 'oauth', label: 'settings.integrations.supabase.authModeOauth' },
  ],
  connections: (workspace) => workspace.supabaseConnections,
  create: newSupabaseConnection,
  connect: connectSupabase,
  disconnect: disconnectSupabase,
  test: (workspaceId, id) => evu.supabase.test(workspaceId, id),
  token: ({ personalAccessToken }) => personalAccessToken,
  withToken: (personalAccessToken) => ({ personalAccessToken }),
  listProjects: async (workspaceId, id) =>
    (await evu.supabase.listProjects(workspaceId, id)).map(({ ref, name, organizationId }) => ({
      id: ref,
      name,
      owner: organizationId,
    })),
  project: ({ projectRef }) => (projectRef === null ? null : { id: projectRef, name: projectRef }),
  withProject: (project) => ({ projectRef: project?.id ?? null, organizationId: project?.owner ?? null }),
  Extra: ({ connection: { readOnly }, onSave }) => {
    const t = useText();
    return (
      <Toggle
        label={t('settings.integrations.supabase.readOnly')}
        hint={t('settings.integrations.supabase.readOnlyHint')}
        checked={readOnly}
        onChange={(next) => onSave({ readOnly: next })}
      />
    );
  },
};

export function SupabaseIntegrationSection() {
  return <IntegrationSection provider={supabase} />;
}
