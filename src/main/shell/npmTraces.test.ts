import { expect, test } from 'vitest';
import { withoutNpmTraces } from './npmTraces.ts';

test("where npm's own environment cannot be read, the person's settings are told by their names", () => {
  const own = { HOME: '/home/u', EDITOR: 'nano', npm_config_fund: 'false', NPM_CONFIG_PREFIX: '/p', NODE_ENV: 'x' };
  const added = { npm_config_save_exact: 'true', npm_config_prefix: '/usr', npm_package_name: 'a', INIT_CWD: '/app' };
  const PATH = '/app/node_modules/.bin:/node_modules/.bin:/npm/lib/node-gyp-bin:/mine/node_modules/.bin:/usr/bin';
  expect(withoutNpmTraces({ ...own, ...added, PATH }, null)).toEqual({
    ...own,
    PATH: '/mine/node_modules/.bin:/usr/bin',
  });
});
