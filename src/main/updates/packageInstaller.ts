/** Installs a downloaded deb or rpm package with the system's own tools, which ask for the administrator's password. */
import { existsSync, readFileSync, realpathSync } from 'node:fs';
import path from 'node:path';
import { commandExists } from '../common/program.ts';
import { run } from '../common/run.ts';

const PKEXEC_DISMISSED = 126;
const PKEXEC_NOT_AUTHORIZED = 127;
const EXCHANGED = 65;
const MAX_OUTPUT = 4000;
/** The person may take their time with the password. A timer cannot wait longer. */
const NO_LIMIT_MS = 2 ** 31 - 1;

type PackageMethod = 'deb' | 'rpm';
type HasCommand = (name: string) => Promise<boolean>;
export type InstallResult = { ok: true } | { ok: false; message: string };

interface CommandResult {
  /** null when it never started. */
  code: number | null;
  /** The end of what it wrote. */
  output: string;
}

export interface PackageInstaller {
  /** `sha512` is the file's digest in base64: whatever else lies there by then is refused. */
  install(method: PackageMethod, file: string, sha512: string): Promise<InstallResult>;
  /** What to start after the installation; null when it is not where it was. */
  installedExecutable(): string | null;
}

interface PackageInstallerDeps {
  hasCommand: HasCommand;
  run: (argv: readonly string[]) => Promise<CommandResult>;
  noNewPrivs: () => boolean;
  execPath: string;
}

/**
 * Runs as the administrator. Every program of the person can write to the downloaded file while they type the password,
 * so what is compared and installed is a copy that only the administrator can reach. The tool writes to a file: our
 * streams end with the app, and it would die of that with the package half installed.
 */
const INSTALL_CHECKED = `
umask 077
folder=$(mktemp -d /var/tmp/evu-update.XXXXXX) || exit 1
trap 'rm -rf "$folder"' EXIT
copy="$folder/$1" file=$2 digest=$3
shift 3
cp -- "$file" "$copy" || exit 1
echo "$digest  $copy" | sha512sum -c --status || exit ${EXCHANGED}
"$@" "$copy" >"$folder/output" 2>&1
code=$?
tail -c ${MAX_OUTPUT} "$folder/output"
exit $code
`;

const runCommand = async ([bin, ...args]: readonly string[]): Promise<CommandResult> => {
  let output = '';
  const { code, error } = await run(bin!, args, {
    timeoutMs: NO_LIMIT_MS,
    maxOutputBytes: Infinity,
    outlivesApp: true,
    onOutput: (text) => (output = (output + text).slice(-MAX_OUTPUT)),
  });
  return error ? { code: null, output: error.message } : { code, output };
};

/** Such a process, and all that it starts, can gain no rights: some sandboxes and launchers set it. */
export const readNoNewPrivs = (status: string): boolean => /^NoNewPrivs:\s*1\s*$/m.test(status);

const ownNoNewPrivs = () => {
  try {
    return readNoNewPrivs(readFileSync('/proc/self/status', 'utf8'));
  } catch {
    return false;
  }
};

export const createPackageInstaller = (deps: Partial<PackageInstallerDeps> = {}): PackageInstaller => {
  const { hasCommand, execPath, ...system }: PackageInstallerDeps = {
    hasCommand: commandExists,
    run: runCommand,
    noNewPrivs: ownNoNewPrivs,
    execPath: process.execPath,
    ...deps,
  };
  const failed = (message: string): InstallResult => ({ ok: false, message });

  return {
    async install(method, file, sha512) {
      const command = await packageInstallCommand(method, hasCommand);
      if (!command) {
        const missing = method === 'deb' ? 'dpkg' : 'rpm package manager';
        return failed(`No ${missing} found to install ${path.basename(file)}.`);
      }
      if (!(await hasCommand('pkexec'))) {
        return failed('pkexec is not installed, so the update cannot ask for the administrator password.');
      }
      const digest = Buffer.from(sha512, 'base64').toString('hex');
      // By its whole path: pkexec would look a name up on the person's own PATH.
      const shell = ['/bin/sh', '-c', INSTALL_CHECKED, 'evu-update', `update.${method}`, path.resolve(file), digest];
      const elevated = ['pkexec', '--disable-internal-agent', ...shell, ...command];
      const needsManager = system.noNewPrivs();
      if (needsManager && !(await hasCommand('systemd-run'))) {
        return failed(
          'This window cannot ask for the administrator password (no_new_privs and no systemd-run). Close the app, open it again from the applications menu and retry.',
        );
      }
      const manager = 'systemd-run --user --wait --pipe --quiet --collect --'.split(' ');
      const result = await system.run(needsManager ? [...manager, ...elevated] : elevated);
      if (result.code === EXCHANGED) {
        return failed('The downloaded package was changed after it had been checked. Download the update again.');
      }
      return result.code === 0 ? { ok: true } : failed(describeFailure(command[0]!, result));
    },

    installedExecutable: () => resolveInstalledExecutable(execPath),
  };
};

/** The digest of the file was compared with the feed's, so the tools need no signature. */
const packageInstallCommand = async (method: PackageMethod, hasCommand: HasCommand) => {
  const commands =
    method === 'deb'
      ? [['dpkg', '-i']]
      : [
          ['zypper', '--non-interactive', '--no-refresh', 'install', '--allow-unsigned-rpm', '-f'],
          ['dnf', 'install', '--nogpgcheck', '-y'],
          ['yum', 'install', '--nogpgcheck', '-y'],
          ['rpm', '-Uvh', '--replacepkgs', '--replacefiles'],
        ];
  for (const command of commands) if (await hasCommand(command[0]!)) return command;
  return null;
};

export const describeFailure = (tool: string, { code, output }: CommandResult): string => {
  const tail = output.trim().split('\n').slice(-3).join(' ').slice(0, 300);
  const detail = tail && `: ${tail}`;
  if (code === PKEXEC_DISMISSED) {
    return `The administrator password request was dismissed (pkexec exit ${code})${detail}`;
  }
  if (code === PKEXEC_NOT_AUTHORIZED) return `Not authorized to install (pkexec exit ${code})${detail}`;
  return `${tool} exited with code ${code}${detail}`;
};

/** A new package may lie in another folder, to which its launcher leads. */
export const resolveInstalledExecutable = (execPath: string, launchers = '/usr/bin'): string | null => {
  const name = path.basename(execPath);
  try {
    if (name !== 'node') return realpathSync(path.join(launchers, name)); // that one would be the system's own Node
  } catch {
    // there is no launcher
  }
  return existsSync(execPath) ? execPath : null;
};
