/** A machine on which two agent programs are missing and can be installed, for the fake bridge. */
import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import type { DependencyStatus } from '@halvek/shared/domain/dependencies';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import type { FakeBridge, Replies } from './fakeBridge.ts';

const cli = (adapter: CliInfo['adapter'], version: string | null, rest: Partial<CliInfo> = {}): CliInfo => ({
  adapter,
  installed: version !== null,
  version,
  loggedIn: version === null ? null : true,
  needsSetup: false,
  setupHint: null,
  path: version && `/home/ana/.local/bin/${adapter}`,
  accountLabel: version && 'ana@example.com',
  ...rest,
});

const dependency = (id: DependencyStatus['id'], label: string, version: string | null): DependencyStatus => ({
  id,
  label,
  installed: version !== null,
  version,
  installCommand: `install ${id}`,
  required: id !== 'playwright',
});

export const setupReplies = (push: FakeBridge['push']): Replies => ({
  'app:detectClis': [
    cli('claude', '2.4.1 (Claude Code)'),
    cli('codex', '0.61.0', { accountLabel: 'ana@example.com · plus' }),
    cli('gemini', '1.8.2'),
    cli('grok', '1.0.4', { loggedIn: false, needsSetup: true, setupHint: 'Run "grok login" once.' }),
    cli('cursor', null),
    cli('shell', '5.2.21', { loggedIn: null, accountLabel: null }),
  ],
  'setup:detectDependencies': [
    dependency('claude', 'Claude Code', '2.4.1'),
    dependency('codex', 'Codex CLI', null),
    dependency('gemini', 'Gemini CLI', null),
    dependency('grok', 'Grok CLI', null),
    dependency('cursor', 'Cursor CLI', null),
    dependency('playwright', 'Playwright', null),
  ],
  'setup:installDependencies': async ({ ids }) => {
    for (const id of ids) {
      push('setup:progress', { id, status: 'installing', line: `$ install ${id}` });
      await new Promise((resolve) => setTimeout(resolve, 800));
    }
    return {
      results: ids.map((id) => ({ id, ok: id !== 'codex', message: id === 'codex' ? 'no space' : 'installed' })),
    };
  },
});

/** What a first start finds. */
export const firstRun = (snapshot: AppSnapshot): Partial<AppSnapshot> => ({
  onboarded: false,
  workspaces: [],
  activeWorkspaceId: null,
  missions: [],
  panes: [],
  tasks: [],
  boardColumns: [],
  boardCards: [],
  settings: {
    ...snapshot.settings,
    telemetryConsent: 'unset',
    depsSetupDone: false,
    onboardingTour: {
      ...snapshot.settings.onboardingTour,
      introSeen: false,
      status: 'pending',
      missionsIntroSeen: false,
      checklistDismissed: false,
    },
  },
});
