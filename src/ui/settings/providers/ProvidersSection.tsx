import type { VendorAdapterId } from '@halvek/shared/domain/adapter';
import type { Settings } from '@halvek/shared/ipc/settings';
import { RefreshCw } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Button, Row, Section } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { rememberPlace, showPane } from '../../store/panes.ts';
import { useText } from '../../texts.ts';
import { SecretInput } from '../fields.tsx';
import { useKnownClis } from '../knownClis.ts';
import { saveSettings } from '../../store/settings.ts';
import { INSTALL_COMMAND, PROVIDER_ADAPTERS } from './providers.ts';
import { EvuPlanProviderRow, ProviderRow, ShellRow } from './rows.tsx';

/** The agent programs of this machine, and the accounts that they work with. */
export function ProvidersSection({ settings }: { settings: Settings }) {
  const t = useText();
  const clis = useKnownClis();
  const canLogIn = useApp((state) => state.activeWorkspaceId !== null);
  const [scanning, scan] = useScan();
  const { loggingIn, failed, logIn } = useLogin();
  const isUnknown = scanning && clis.length === 0;
  const cli = (adapter: string) => clis.find((info) => info.adapter === adapter);
  const installCommands = useInstallCommands(PROVIDER_ADAPTERS.some((adapter) => cli(adapter)?.installed === false));

  const keyRow = (key: 'openaiApiKey' | 'geminiApiKey', label: string, hint: string, placeholder: string) => (
    <Row label={label} hint={hint}>
      <SecretInput
        label={label}
        value={settings[key]}
        placeholder={placeholder}
        onSave={(text) => saveSettings({ [key]: text }).then(scan, () => {})} // a key counts as a login
      />
    </Row>
  );
  const keyRows: Partial<Record<VendorAdapterId, React.ReactNode>> = {
    codex: keyRow('openaiApiKey', t('settings.openaiKey'), t('settings.openaiKeyHint'), 'sk-…'),
    gemini: keyRow('geminiApiKey', t('settings.geminiKey'), t('settings.geminiKeyHint'), 'AIza…'),
  };
  return (
    <Section title={t('settings.clis')} hint={t('settings.cliHint')}>
      <ul className="providers">
        {PROVIDER_ADAPTERS.map((adapter) => (
          <ProviderRow
            key={adapter}
            adapter={adapter}
            cli={cli(adapter)}
            installCommand={installCommands[adapter]}
            isUnknown={isUnknown}
            canLogIn={canLogIn}
            loggingIn={loggingIn.includes(adapter)}
            loginFailed={failed === adapter}
            onLogin={() => logIn(adapter)}
          >
            {keyRows[adapter]}
          </ProviderRow>
        ))}
        <ShellRow cli={cli('shell')} isUnknown={isUnknown} />
        <EvuPlanProviderRow cli={cli('evu')} isUnknown={isUnknown} />
      </ul>
      <Button variant="outline" className="justify-self-start" disabled={scanning} onClick={scan}>
        <RefreshCw className={`icon icon-12 ${scanning ? 'animate-spin' : ''}`} />
        {t('settings.detect')}
      </Button>
    </Section>
  );
}

/** Looks for the programs now, and whenever the person comes back to the window: from a login or an installation. */
const useScan = (): [scanning: boolean, scan: () => void] => {
  const [scanning, setScanning] = useState(true);
  const scan = () => {
    setScanning(true);
    void scanClis().then(() => setScanning(false));
  };
  useEffect(() => {
    void scanClis().then(() => setScanning(false));
    return evu.window.onReturned(scan);
  }, []);
  return [scanning, scan];
};

const scanClis = async () => {
  try {
    useApp.getState().setClis(await evu.app.detectClis());
  } catch {
    // The list stays as it was.
  }
};

/** Where npm's global folder belongs to root, as on an ordinary Linux account, the usual command would fail. */
const useInstallCommands = (isOneMissing: boolean): Readonly<Record<VendorAdapterId, string>> => {
  const [commands, setCommands] = useState(INSTALL_COMMAND);
  useEffect(() => {
    if (!isOneMissing) return;
    evu.setup.detect().then(
      (found) => {
        const known = found.flatMap(({ id, installCommand }) => (installCommand ? [[id, installCommand]] : []));
        setCommands({ ...INSTALL_COMMAND, ...Object.fromEntries(known) });
      },
      () => {}, // the usual ones stay
    );
  }, [isOneMissing]);
  return commands;
};

const useLogin = () => {
  const [loggingIn, setLoggingIn] = useState<readonly VendorAdapterId[]>([]);
  const [failed, setFailed] = useState<VendorAdapterId | null>(null);
  const logIn = async (adapter: VendorAdapterId) => {
    const { activeWorkspaceId: workspaceId } = useApp.getState();
    if (workspaceId === null) return;
    const isStillThere = rememberPlace();
    setFailed(null);
    setLoggingIn((list) => [...list, adapter]);
    try {
      const { paneId } = await evu.app.cliLogin({ adapter, workspaceId });
      if (isStillThere()) await showPane(paneId); // where the program asks its questions
    } catch {
      setFailed(adapter);
    }
    setLoggingIn((list) => list.filter((other) => other !== adapter));
  };
  return { loggingIn, failed, logIn };
};
