import { execSync } from 'node:child_process';
import { existsSync } from 'node:fs';

/**
 * Installs Debian packages, where that can be done. The caller looks afterwards whether they are there.
 * @param {string[]} packages
 */
export const aptInstall = (packages) => {
  if (!existsSync('/usr/bin/apt-get')) return;
  // Behind sudo, which hands on nothing of our environment: apt must not ask questions whose text nobody sees.
  const sudo = process.getuid?.() === 0 ? '' : 'sudo ';
  const apt = `${sudo}env DEBIAN_FRONTEND=noninteractive apt-get -qq -o DPkg::Lock::Timeout=300`;
  const install = `install -y --no-install-recommends ${packages.join(' ')}`;
  try {
    execSync(`${apt} update && ${apt} ${install} >/dev/null`, { stdio: 'inherit' });
  } catch {
    // apt has said why.
  }
};
