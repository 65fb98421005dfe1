import { expect, test } from 'vitest';
import { applicationData, graphicsOverrides, pinAppIdentity } from './identity.ts';
import { isSafeTopLevelUrl } from './window.ts';

test.each([
  ['linux', {}, '/home/ana/.config'],
  ['linux', { XDG_CONFIG_HOME: '/etc/ana' }, '/etc/ana'],
  ['darwin', {}, '/home/ana/Library/Application Support'],
  ['win32', { APPDATA: 'C:\\Ana\\Roaming' }, 'C:\\Ana\\Roaming'],
] as const)('on %s with %o the data lies in %s', (platform, env, folder) => {
  expect(applicationData(platform, env, '/home/ana')).toBe(folder);
});

test('the folder that the app was started with goes first, and only "1" switches graphics', () => {
  expect(pinAppIdentity('/data')).toMatchObject({ name: 'H.A.L.V.E.K.', userData: '/data', packaged: false });
  expect(pinAppIdentity(undefined, { XDG_CONFIG_HOME: '/c', APPDATA: '/c' }).userData).toMatch(/H\.A\.L\.V\.E\.K\.$/);
  expect(graphicsOverrides({ EVU_FORCE_X11: 'true', EVU_SOFTWARE_RENDER: '1' })).toEqual({
    forceX11: false,
    softwareRender: true,
  });
});

test.each([
  ['https://example.com/a', true],
  ['http://localhost:3000', true],
  ['mailto:ana@example.com', false],
  ['file:///etc/passwd', false],
  ['javascript:alert(1)', false],
  ['not an address', false],
])('the system may open %s: %s', (url, safe) => expect(isSafeTopLevelUrl(url)).toBe(safe));
