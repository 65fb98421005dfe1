import type { IntegrationTestResult } from '@halvek/shared/domain/integrations';
import type { Workspace } from '@halvek/shared/domain/workspace';
import type { IntegrationProvider } from '@halvek/shared/ipc/integrationAuth';
import { type LucideIcon, Plus } from 'lucide-react';
import { type ComponentType, useState } from 'react';
import { Button, Problem, Section, useAction } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { useActiveWorkspace } from '../../store/selectors.ts';
import { type TextKey, useText } from '../../texts.ts';
import { ConnectionRow } from './ConnectionRow.tsx';
import { runIntegrationTest, type TestState } from './ConnectionTest.tsx';
import { inSequence } from './connections.ts';

export interface Connection {
  id: string;
  name: string;
  authMode: string;
  notes: string;
}

export interface Project {
  id: string;
  name: string;
  owner: string | null; // its organisation or team
}

/** What the sections of the two providers don't share. */
export interface ProviderSpec<C extends Connection> {
  name: IntegrationProvider;
  Icon: LucideIcon;
  envVar: string;
  tokenPlaceholder: string;
  authModes: readonly { value: C['authMode']; label: TextKey }[];
  connections: (workspace: Workspace) => readonly C[] | undefined;
  create: (existing: readonly C[]) => C;
  connect: (workspaceId: string, connection: C) => Promise<unknown>;
  disconnect: (workspaceId: string, connectionId: string) => Promise<unknown>;
  test: (workspaceId: string, connectionId: string) => Promise<IntegrationTestResult>;
  token: (connection: C) => string;
  withToken: (token: string) => Partial<C>;
  listProjects: (workspaceId: string, connectionId: string) => Promise<Project[]>;
  project: (connection: C) => { id: string; name: string } | null;
  withProject: (project: Project | null) => Partial<C>;
  /** Settings that only this provider has. */
  Extra: ComponentType<{ connection: C; workspaceId: string; onSave: (fields: Partial<C>) => Promise<void> }>;
}

/** The workspace's connections to one provider, whose tools its agents get. */
export function IntegrationSection<C extends Connection>({ provider }: { provider: ProviderSpec<C> }) {
  const t = useText();
  const workspace = useActiveWorkspace();
  const [tests, setTests] = useState<Readonly<Record<string, TestState<IntegrationTestResult>>>>({});
  const { busy: adding, error, run } = useAction();
  const texts = `settings.integrations.${provider.name}` as const;
  if (!workspace) {
    return (
      <Section title={t(`${texts}.section`)} hint={t(`${texts}.noWorkspaceHint`)}>
        {null}
      </Section>
    );
  }

  const { id: workspaceId } = workspace;
  const connections = provider.connections(workspace) ?? [];
  /** As they are stored now, not as they were drawn. */
  const stored = () => {
    const now = useApp.getState().workspaces.find(({ id }) => id === workspaceId);
    return (now && provider.connections(now)) ?? [];
  };
  const setTest = (id: string, state: TestState<IntegrationTestResult>) => setTests((all) => ({ ...all, [id]: state }));
  const test = (id: string) =>
    runIntegrationTest(
      () => provider.test(workspaceId, id),
      (state) => setTest(id, state),
    );
  const add = (andTest: boolean) =>
    run(async () => {
      const { id } = await inSequence(async () => {
        const connection = provider.create(stored());
        await provider.connect(workspaceId, connection);
        return connection;
      });
      if (andTest) await test(id);
    });
  const save = (id: string, fields: Partial<C>) => {
    setTest(id, undefined); // it told of another token or sign-in
    return inSequence(async () => {
      const connection = stored().find((other) => other.id === id);
      if (connection) await provider.connect(workspaceId, { ...connection, ...fields });
    });
  };
  const failure = <Problem>{error}</Problem>;

  return (
    <Section title={t(`${texts}.titleForWorkspace`, { workspace: workspace.name })} hint={t(`${texts}.hint`)}>
      {connections.length === 0 ? (
        <div className="card card-dashed justify-items-start">
          <p>{t(`${texts}.empty`)}</p>
          <p className="field-hint">{t('settings.integrations.envTokenHint', { envVar: provider.envVar })}</p>
          <Button variant="outline" disabled={adding} onClick={() => add(true)}>
            {adding ? t('settings.integrations.connecting') : t(`${texts}.emptyCta`)}
          </Button>
          {failure}
        </div>
      ) : (
        <>
          {connections.map((connection) => (
            <ConnectionRow
              key={connection.id}
              provider={provider}
              connection={connection}
              workspaceId={workspaceId}
              test={tests[connection.id]}
              onTest={() => test(connection.id)}
              onSave={(fields) => save(connection.id, fields)}
              onRemove={() => inSequence(() => provider.disconnect(workspaceId, connection.id))}
            />
          ))}
          <Button variant="outline" className="justify-self-start" disabled={adding} onClick={() => add(false)}>
            <Plus className="icon icon-12" />
            {t(`${texts}.addAnother`)}
          </Button>
          {failure}
        </>
      )}
    </Section>
  );
}
