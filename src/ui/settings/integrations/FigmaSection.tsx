import type { FigmaMode, FigmaSource, FigmaTestResult } from '@halvek/shared/domain/integrations';
import { ExternalLink as LinkIcon, Frame, Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { Button, ExternalLink, Problem, RequestButton, Row, Section, useAction } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { useActiveWorkspace } from '../../store/selectors.ts';
import { setWorkspaceFigmaSources } from '../../store/workspaces.ts';
import { type TextKey, useText } from '../../texts.ts';
import { ChoiceRow, SecretInput, TextAreaField, TextField } from '../fields.tsx';
import { ConnectionTest, runIntegrationTest, type TestState } from './ConnectionTest.tsx';
import { inSequence, linksOf, newFigmaSource } from './connections.ts';

const FIGMA_TOKEN_DOCS_URL = 'https://help.figma.com/hc/en-us/articles/8085703771159-Manage-personal-access-tokens';

const FIGMA_MODES = {
  token: 'settings.figma.modeToken',
  desktop: 'settings.figma.modeDesktop',
  remote: 'settings.figma.modeRemote',
} as const satisfies Record<FigmaMode, TextKey>;

/** Stores the workspace's list, changed. */
const change = (workspaceId: string, edit: (sources: FigmaSource[]) => FigmaSource[]): Promise<void> =>
  inSequence(() => {
    const workspace = useApp.getState().workspaces.find(({ id }) => id === workspaceId);
    return setWorkspaceFigmaSources(workspaceId, edit(workspace?.figmaSources ?? []));
  });

/** The Figma files that the agents of this workspace may read. */
export function FigmaSection() {
  const t = useText();
  const workspace = useActiveWorkspace();
  const { error, run } = useAction();
  if (!workspace) {
    return (
      <Section title={t('settings.figma.section')} hint={t('settings.figma.noWorkspaceHint')}>
        {null}
      </Section>
    );
  }
  const { id, name, figmaSources: sources } = workspace;
  return (
    <Section title={t('settings.figma.titleForWorkspace', { workspace: name })} hint={t('settings.figma.hint')}>
      {sources.length === 0 && <p className="dim">{t('settings.figma.empty')}</p>}
      {sources.map((source) => (
        <FigmaSourceRow
          key={source.id}
          source={source}
          workspaceId={id}
          onPatch={(fields) =>
            change(id, (list) => list.map((old) => (old.id === source.id ? { ...old, ...fields } : old)))
          }
          onRemove={() => change(id, (list) => list.filter((old) => old.id !== source.id))}
        />
      ))}
      <Button
        variant="outline"
        className="justify-self-start"
        onClick={() => run(() => change(id, (list) => [...list, newFigmaSource(list)]))}
      >
        <Plus className="icon icon-12" />
        {t('settings.figma.addSource')}
      </Button>
      <Problem>{error}</Problem>
    </Section>
  );
}

interface FigmaSourceRowProps {
  source: FigmaSource;
  workspaceId: string;
  onPatch: (fields: Partial<FigmaSource>) => Promise<void>;
  onRemove: () => Promise<void>;
}

function FigmaSourceRow({ source, workspaceId, onPatch, onRemove }: FigmaSourceRowProps) {
  const t = useText();
  const { error, run } = useAction();
  const [test, setTest] = useState<TestState<FigmaTestResult>>();
  const save = (fields: Partial<FigmaSource>) => {
    setTest(undefined); // it told of another token or mode
    return run(() => onPatch(fields));
  };
  return (
    <div className="connection">
      <div className="row">
        <Frame className="icon" />
        <TextField
          label={t('settings.figma.sourceNamePlaceholder')}
          placeholder={t('settings.figma.sourceNamePlaceholder')}
          value={source.name}
          disallowEmpty
          onSave={(name) => save({ name })}
        />
        <RequestButton
          danger
          label={t('settings.figma.remove')}
          icon={<Trash2 className="icon" />}
          request={onRemove}
        />
      </div>
      <ChoiceRow
        label={t('settings.figma.mode')}
        hint={t(`settings.figma.modeHint.${source.mode}`)}
        options={Object.entries(FIGMA_MODES).map(([mode, label]) => ({ value: mode as FigmaMode, label: t(label) }))}
        value={source.mode}
        onChange={(mode) => save({ mode })}
      />
      {source.mode === 'token' && (
        <Row label={t('settings.figma.token')} hint={t('settings.figma.tokenHint')}>
          <SecretInput
            label={t('settings.figma.token')}
            placeholder="figd_…"
            value={source.personalAccessToken}
            onSave={(personalAccessToken) => save({ personalAccessToken })}
          />
        </Row>
      )}
      <Row label={t('settings.figma.fileUrls')} hint={t('settings.figma.fileUrlsHint')}>
        <TextAreaField
          label={t('settings.figma.fileUrls')}
          placeholder={t('settings.figma.fileUrlsPlaceholder')}
          value={source.fileUrls.join('\n')}
          onSave={(text) => save({ fileUrls: linksOf(text) })}
        />
      </Row>
      <Row label={t('settings.figma.notes')}>
        <TextAreaField
          label={t('settings.figma.notes')}
          placeholder={t('settings.figma.notesPlaceholder')}
          value={source.notes}
          onSave={(notes) => save({ notes })}
        />
      </Row>
      <ConnectionTest
        texts="settings.figma"
        overNetwork={source.mode !== 'desktop'}
        state={test}
        onTest={() => runIntegrationTest(() => evu.workspace.testFigma(workspaceId, source.id), setTest)}
      >
        <ExternalLink className="row gap-1 text-11" href={FIGMA_TOKEN_DOCS_URL}>
          {t('settings.figma.docsLink')}
          <LinkIcon className="icon icon-12" />
        </ExternalLink>
      </ConnectionTest>
      <Problem>{error}</Problem>
    </div>
  );
}
