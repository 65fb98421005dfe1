import { execSync } from 'node:child_process';
import { existsSync } from 'node:fs';

/**
 * Installs Debian packages, where that can be done. The caller looks afterwards whether they are there.
 * @param {string[]} packages
 */
export const aptInstall = (packages) => {
  if (!existsSync('/usr/bin/apt-get')) return;
  const apt = `${process.getuid?.() === 0 ? '' : 'sudo '}apt-get -qq -o DPkg::Lock::Timeout=300`;
  const install = `install -y --no-install-recommends ${packages.join(' ')}`;
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  try {
    execSync(`${apt} update && ${apt} ${install} >/dev/null`, { stdio: 'inherit', env });
  } catch {
    // apt has said why.
  }
};
