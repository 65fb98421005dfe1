import type { DependencyId, DependencyInstallResult, DependencyStatus } from '@halvek/shared/domain/dependencies';
import { toggled } from '@halvek/shared/values';
import { Check, TriangleAlert, X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { Button, ipcMessage } from '../../kit/index.ts';
import { useText } from '../../texts.ts';
import { AnswerError } from './AnswerError.tsx';
import { SetupStep } from './SetupStep.tsx';
import { useAnswer } from './useAnswer.ts';

/** Installs the agent programs that the person picks, and the browser for tests. */
export function DependencySetup() {
  const t = useText();
  const { dependencies, checked, setChecked, detectionFailed, detect, refresh } = useDependencies();
  const { installing, log, results, error, install } = useInstallation(refresh);
  const { answer, saving, failed } = useAnswer();
  const finish = () => answer({ depsSetupDone: true });

  if (!dependencies) {
    return (
      <SetupStep title={t('depsSetup.title')} subtitle={t('depsSetup.subtitle')}>
        {detectionFailed ? (
          <div className="row wrap">
            <p className="error grow">{t('common.error')}</p>
            <Button variant="outline" size="md" onClick={detect}>
              {t('common.retry')}
            </Button>
            <Button size="md" disabled={saving} onClick={finish}>
              {t('depsSetup.skip')}
            </Button>
          </div>
        ) : (
          <p className="dim" role="status">
            {t('depsSetup.detecting')}
          </p>
        )}
        {failed && <AnswerError />}
      </SetupStep>
    );
  }

  const playwright = dependencies.find(({ id }) => id === 'playwright');
  const blocked = checked.length === 0;
  return (
    <SetupStep title={t('depsSetup.title')} subtitle={t('depsSetup.subtitle')}>
      <div>
        <h2>{t('depsSetup.cliSectionTitle')}</h2>
        <p className="field-hint">{t('depsSetup.cliHint')}</p>
      </div>
      <ul className="setup-list">
        {dependencies
          .filter(({ required }) => required)
          .map((dependency) => (
            <CliRow
              key={dependency.id}
              dependency={dependency}
              checked={checked.includes(dependency.id)}
              disabled={installing || results !== null}
              onToggle={() => setChecked(toggled(checked, dependency.id))}
            />
          ))}
        {playwright && <PlaywrightRow dependency={playwright} />}
      </ul>
      {!installing && !results && (
        // It keeps its room, so that the first tick moves nothing under the pointer.
        <p className={`row warn ${blocked ? '' : 'invisible'}`}>
          <TriangleAlert className="icon icon-12" />
          {t('depsSetup.needOne')}
        </p>
      )}
      {(installing || log.length > 0) && (
        <pre className="setup-log" tabIndex={0}>
          {log.join('\n') || t('depsSetup.installing')}
        </pre>
      )}
      {error !== null && <AnswerError message={`${t('depsSetup.errorPrefix')} ${error}`} />}
      {results && <Results results={results} dependencies={dependencies} />}
      {results ? (
        <div className="setup-foot">
          <Button variant="primary" size="md" className="grow" disabled={saving} onClick={finish}>
            {t('depsSetup.continue')}
          </Button>
        </div>
      ) : (
        <div className="setup-foot">
          <Button
            variant="primary"
            size="md"
            className="grow"
            disabled={blocked || installing}
            onClick={() => install([...checked, 'playwright'])}
          >
            {installing && <i className="spinner" />}
            {installing ? t('depsSetup.installing') : t('depsSetup.install')}
          </Button>
          {!installing && (
            <Button size="md" disabled={saving} onClick={finish}>
              {t('depsSetup.skip')}
            </Button>
          )}
        </div>
      )}
      {failed && <AnswerError />}
    </SetupStep>
  );
}

/** What this machine has. The programs that are there already count as picked. */
const useDependencies = () => {
  const [dependencies, setDependencies] = useState<DependencyStatus[] | null>(null);
  const [checked, setChecked] = useState<readonly DependencyId[]>([]);
  const [detectionFailed, setDetectionFailed] = useState(false);
  const [attempt, setAttempt] = useState(0);
  useEffect(() => {
    evu.setup.detect().then(
      (found) => {
        setChecked(found.filter(({ required, installed }) => required && installed).map(({ id }) => id));
        setDependencies(found);
      },
      () => setDetectionFailed(true),
    );
  }, [attempt]);
  const detect = () => {
    setDetectionFailed(false);
    setAttempt(attempt + 1);
  };
  /** After an installation. What the person has picked stays. */
  const refresh = () => evu.setup.detect().then(setDependencies, () => {});
  return { dependencies, checked, setChecked, detectionFailed, detect, refresh };
};

const useInstallation = (refresh: () => Promise<void>) => {
  const [installing, setInstalling] = useState(false);
  const [log, setLog] = useState<readonly string[]>([]);
  const [results, setResults] = useState<DependencyInstallResult[] | null>(null);
  const [error, setError] = useState<string | null>(null);
  const stopListening = useRef(() => {});
  useEffect(() => () => stopListening.current(), []);
  const install = async (ids: DependencyId[]) => {
    setInstalling(true);
    setError(null);
    setLog([]);
    stopListening.current = evu.setup.onProgress(({ id, line }) => {
      if (line !== null) setLog((lines) => [...lines, `[${id}] ${line}`]);
    });
    try {
      const installed = await evu.setup.install(ids);
      await refresh(); // or "Not installed" would stand above what has just been installed
      setResults(installed.results);
    } catch (failure) {
      setError(ipcMessage(failure));
    }
    stopListening.current();
    setInstalling(false);
  };
  return { installing, log, results, error, install };
};

function InstalledMark({ installed }: { installed: boolean }) {
  return installed ? <Check className="icon online" /> : <X className="icon faint" />;
}

interface CliRowProps {
  dependency: DependencyStatus;
  checked: boolean;
  disabled: boolean;
  onToggle: () => void;
}

function CliRow({ dependency: { label, installed, version }, checked, disabled, onToggle }: CliRowProps) {
  const t = useText();
  return (
    <li>
      <label className="setup-row" data-disabled={disabled || undefined}>
        <input type="checkbox" checked={checked} disabled={disabled} onChange={onToggle} />
        <InstalledMark installed={installed} />
        <span className="ink grow">{label}</span>
        <span className={`cut dim ${version ? 'num' : ''}`}>
          {installed ? (version ?? t('depsSetup.installed')) : t('depsSetup.notInstalled')}
        </span>
      </label>
    </li>
  );
}

/** Not a choice: it is installed whenever it is missing. */
function PlaywrightRow({ dependency }: { dependency: DependencyStatus }) {
  const t = useText();
  return (
    <li className="setup-row">
      <span />
      <InstalledMark installed={dependency.installed} />
      <span className="grow">
        {t('depsSetup.playwrightTitle')}
        <small className="field-hint block">{t('depsSetup.playwrightHint')}</small>
      </span>
    </li>
  );
}

interface ResultsProps {
  results: readonly DependencyInstallResult[];
  dependencies: readonly DependencyStatus[];
}

function Results({ results, dependencies }: ResultsProps) {
  const t = useText();
  return (
    <section className="grid gap-2">
      <h2>{t(results.every(({ ok }) => ok) ? 'depsSetup.done' : 'depsSetup.incomplete')}</h2>
      <ul className="setup-list">
        {results.map(({ id, ok, message }) => {
          const dependency = dependencies.find((other) => other.id === id);
          return (
            <li key={id} className="setup-result">
              {ok ? <Check className="icon online" /> : <X className="icon error" />}
              <span className="ink">{dependency?.label ?? id}</span>
              <span className="dim wrap-anywhere">{message}</span>
              {!ok && dependency?.installCommand && (
                <p className="field-hint">
                  {t('depsSetup.manualHint')} <code className="ink select-all">{dependency.installCommand}</code>
                </p>
              )}
            </li>
          );
        })}
      </ul>
    </section>
  );
}
