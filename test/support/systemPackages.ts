/**
 * The Debian packages that tests need and the app does not. Run as a program, it installs the missing ones. A test says
 * what it needs with `test.skipIf(lacks('realKeys'))`.
 */
import { spawnSync } from 'node:child_process';
import { aptInstall } from '../../scripts/apt.js';

const NEEDS = {
  realKeys: { why: 'a display of their own, with real keys and mouse', packages: ['xvfb', 'openbox', 'xdotool'] },
  windows: { why: 'windows of other programs', packages: ['xvfb', 'openbox', 'xdotool', 'x11-utils'] },
  desktop: {
    why: 'a program whose controls can be read and used',
    packages: [
      'xvfb',
      'openbox',
      'xdotool',
      'scrot',
      'x11-utils',
      'x11-xserver-utils',
      'dbus',
      'at-spi2-core',
      'python3-gi',
      'gir1.2-atspi-2.0',
      'gir1.2-gtk-3.0',
    ],
  },
  downloads: { why: 'a program that downloads', packages: ['curl'] },
  certificates: { why: 'a certificate of their own', packages: ['openssl'] },
  sound: {
    why: 'a sound server, and speech for it',
    packages: ['pulseaudio', 'pulseaudio-utils', 'espeak-ng', 'lame'],
  },
  portal: { why: 'a desktop portal on a bus of their own', packages: ['dbus', 'python3-gi', 'libxkbcommon0'] },
  cSharp: { why: 'a compiler for the C# of the Windows driver', packages: ['mono-mcs'] },
} satisfies Record<string, { why: string; packages: string[] }>;

const missing = (packages: string[]): string[] => {
  const { stdout } = spawnSync('dpkg-query', ['-W', '-f', '${db:Status-Status} ${Package}\n', ...packages], {
    encoding: 'utf8',
  });
  const lines = new Set(stdout?.split('\n'));
  return packages.filter((name) => !lines.has(`installed ${name}`));
};

/** Says why when it is true. In CI no test is skipped: it throws. */
export const lacks = (need: keyof typeof NEEDS): boolean => {
  const absent = missing(NEEDS[need].packages);
  if (absent.length === 0) return false;
  const sentence = `Tests that need ${NEEDS[need].why} cannot run without these packages: ${absent.join(' ')}`;
  if (process.env.CI) throw new Error(sentence);
  console.warn(sentence);
  return true;
};

if (import.meta.main) {
  const open = Object.values(NEEDS)
    .map(({ why, packages }) => ({ why, packages: missing(packages) }))
    .filter(({ packages }) => packages.length > 0);
  for (const { why, packages } of open) console.log(`Installing ${packages.join(' ')}: tests need ${why}.`);
  const packages = [...new Set(open.flatMap((need) => need.packages))];
  if (packages.length > 0) {
    aptInstall(packages);
    const absent = missing(packages);
    if (absent.length > 0) console.log(`Tests that need one of these are skipped. Install them: ${absent.join(' ')}`);
  }
}
