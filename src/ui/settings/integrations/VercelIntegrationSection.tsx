import { DeployTarget, type VercelConnection } from '@halvek/shared/domain/integrations';
import type { Data } from '@halvek/shared/ipc/channels/index';
import { Triangle } from 'lucide-react';
import { useState } from 'react';
import { Badge, Row } from '../../kit/index.ts';
import { connectVercel, disconnectVercel } from '../../store/workspaces.ts';
import { useText } from '../../texts.ts';
import { ReloadButton } from './ConnectionRow.tsx';
import { newVercelConnection } from './connections.ts';
import { IntegrationSection, type ProviderSpec } from './IntegrationSection.tsx';

const vercel: ProviderSpec<VercelConnection> = {
  name: 'vercel',
  Icon: Triangle,
  envVar: 'VERCEL_TOKEN',
  tokenPlaceholder: 'vcp_…',
  authModes: [
    { value: 'token', label: 'settings.integrations.vercel.authModeToken' },
    { value: 'oauth', label: 'settings.integrations.vercel.authModeOauth' },
  ],
  connections: (workspace) => workspace.vercelConnections,
  create: newVercelConnection,
  connect: connectVercel,
  disconnect: disconnectVercel,
  test: (workspaceId, id) => evu.vercel.test(workspaceId, id),
  token: ({ accessToken }) => accessToken,
  withToken: (accessToken) => ({ accessToken }),
  listProjects: async (workspaceId, id) =>
    (await evu.vercel.listProjects(workspaceId, id)).map(({ teamId, ...project }) => ({ ...project, owner: teamId })),
  project: ({ projectId, projectName }) =>
    projectId === null ? null : { id: projectId, name: projectName ?? projectId },
  withProject: (project) => ({
    projectId: project?.id ?? null,
    projectName: project?.name ?? null,
    teamId: project?.owner ?? null,
  }),
  Extra: ({ connection: { id, projectId }, workspaceId }) =>
    projectId && <Environments key={projectId} workspaceId={workspaceId} connectionId={id} projectId={projectId} />,
};

export function VercelIntegrationSection() {
  return <IntegrationSection provider={vercel} />;
}

interface EnvironmentsProps {
  workspaceId: string;
  connectionId: string;
  projectId: string;
}

/** Where the project's deployments can be seen. */
function Environments({ workspaceId, connectionId, projectId }: EnvironmentsProps) {
  const t = useText();
  const [list, setList] = useState<Data<'vercel:listEnvironments'>>([]);
  const load = async () => setList(await evu.vercel.listEnvironments(workspaceId, connectionId, projectId));
  return (
    <Row
      label={
        <span className="row">
          {t('settings.integrations.vercel.environments.title')}
          <ReloadButton load={load} />
        </span>
      }
    >
      <ul className="grid gap-1.5">
        {DeployTarget.options.map((target) => (
          <li key={target} className="row">
            <Badge>{t(`settings.integrations.vercel.environments.${target}`)}</Badge>
            <span className="cut dim">
              {list.find((environment) => environment.target === target)?.url ??
                t('settings.integrations.vercel.environments.noUrl')}
            </span>
          </li>
        ))}
      </ul>
    </Row>
  );
}
