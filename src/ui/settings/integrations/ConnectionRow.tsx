import type { IntegrationTestResult } from '@halvek/shared/domain/integrations';
import { LogIn, RefreshCw, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { Button, FIELD_COMPACT, openLink, Problem, RequestButton, Row, useAction } from '../../kit/index.ts';
import { useText } from '../../texts.ts';
import { ChoiceRow, SecretInput, TextAreaField, TextField } from '../fields.tsx';
import { ConnectionTest, type TestState } from './ConnectionTest.tsx';
import type { Connection, Project, ProviderSpec } from './IntegrationSection.tsx';

interface ConnectionRowProps<C extends Connection> {
  provider: ProviderSpec<C>;
  connection: C;
  workspaceId: string;
  test: TestState<IntegrationTestResult>;
  onTest: () => void;
  onSave: (fields: Partial<C>) => Promise<void>;
  onRemove: () => Promise<unknown>;
}

export function ConnectionRow<C extends Connection>(props: ConnectionRowProps<C>) {
  const { provider, connection, workspaceId, test, onTest, onSave, onRemove } = props;
  const t = useText();
  const saving = useAction();
  const authorizing = useAction();
  const texts = `settings.integrations.${provider.name}` as const;

  const save = async (fields: Partial<C>) => {
    await saving.run(() => onSave(fields));
  };
  /** The person goes on in the browser; a test tells afterwards whether it worked. */
  const authorize = () =>
    authorizing.run(async () => {
      const { authorizeUrl } = await evu.integration.oauthRequest(workspaceId, provider.name, connection.id);
      openLink(authorizeUrl);
    });

  return (
    <div className="connection">
      <div className="row">
        <provider.Icon className="icon" />
        <TextField
          label={t(`${texts}.namePlaceholder`)}
          placeholder={t(`${texts}.namePlaceholder`)}
          value={connection.name}
          disallowEmpty
          onSave={(name) => save({ name } as Partial<C>)}
        />
        <RequestButton danger label={t(`${texts}.remove`)} icon={<Trash2 className="icon" />} request={onRemove} />
      </div>
      <ChoiceRow
        label={t('settings.integrations.authMode')}
        options={provider.authModes.map(({ value, label }) => ({ value, label: t(label as 'common.close') }))}
        value={connection.authMode}
        onChange={(authMode) => save({ authMode } as Partial<C>)}
      />
      {connection.authMode === 'oauth' ? (
        <Row label="" hint={t('settings.integrations.authorizeHint')}>
          <Button variant="outline" disabled={authorizing.busy} onClick={authorize}>
            <LogIn className="icon icon-12" />
            {authorizing.busy ? t('settings.integrations.authorizing') : t('settings.integrations.authorize')}
          </Button>
        </Row>
      ) : (
        <Row
          label={t('settings.integrations.token')}
          hint={t('settings.integrations.envTokenHint', { envVar: provider.envVar })}
        >
          <SecretInput
            label={t('settings.integrations.token')}
            placeholder={provider.tokenPlaceholder}
            value={provider.token(connection)}
            onSave={(token) => save(provider.withToken(token))}
          />
        </Row>
      )}
      <ProjectRow
        stored={provider.project(connection)}
        load={() => provider.listProjects(workspaceId, connection.id)}
        onChange={(project) => save(provider.withProject(project))}
      />
      <provider.Extra connection={connection} workspaceId={workspaceId} onSave={save} />
      <Row label={t('settings.integrations.notes')}>
        <TextAreaField
          label={t('settings.integrations.notes')}
          placeholder={t(`${texts}.notesPlaceholder`)}
          value={connection.notes}
          onSave={(notes) => save({ notes } as Partial<C>)}
        />
      </Row>
      <ConnectionTest texts="settings.integrations" state={test} onTest={onTest} envVar={provider.envVar} />
      <Problem>{saving.error ?? authorizing.error}</Problem>
    </div>
  );
}

interface ProjectRowProps {
  stored: { id: string; name: string } | null;
  load: () => Promise<Project[]>;
  onChange: (project: Project | null) => void;
}

function ProjectRow({ stored, load, onChange }: ProjectRowProps) {
  const t = useText();
  const [projects, setProjects] = useState<Project[]>([]);
  const isListed = projects.some(({ id }) => id === stored?.id);
  return (
    <Row label={t('settings.integrations.project')}>
      <div className="row">
        <select
          className={`${FIELD_COMPACT} grow`}
          aria-label={t('settings.integrations.project')}
          value={stored?.id ?? ''}
          onChange={({ target }) => onChange(projects.find(({ id }) => id === target.value) ?? null)}
        >
          <option value="">{t('settings.integrations.projectPlaceholder')}</option>
          {stored && !isListed && <option value={stored.id}>{stored.name}</option>}
          {projects.map(({ id, name }) => (
            <option key={id} value={id}>
              {name}
            </option>
          ))}
        </select>
        <ReloadButton load={async () => setProjects(await load())} />
      </div>
    </Row>
  );
}

/** Asks the provider, when the person wants to see what it has. */
export function ReloadButton({ load }: { load: () => Promise<void> }) {
  return <RequestButton label={useText()('settings.detect')} icon={<RefreshCw className="icon" />} request={load} />;
}
