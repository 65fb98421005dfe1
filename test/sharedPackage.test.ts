import { spawnSync } from 'node:child_process';
import path from 'node:path';
import { expect, test } from 'vitest';

/** Loads every module of the shared package as the page does, with Node's own modules out of reach. */
const asInThePage = `
  import { globSync } from 'node:fs';
  import { registerHooks } from 'node:module';

  const files = globSync('packages/shared/src/**/*.ts').filter((file) => !file.endsWith('.test.ts'));
  registerHooks({
    resolve(specifier, context, next) {
      const found = next(specifier, context);
      if (found.url.startsWith('node:')) throw new Error(context.parentURL + ' imports ' + specifier);
      return found;
    },
  });
  await import('./src/ui/zodWithoutEval.ts');
  for (const file of files) await import('./' + file.replaceAll('\\\\', '/'));
  const { sampleSnapshot } = await import('./src/ui/fakeBridge/sample.ts'); // parsed as it loads
  console.log(JSON.stringify({ modules: files.length, panes: sampleSnapshot.panes.length }));
`;

test('the shared package loads and parses a snapshot without Node and without generated code', () => {
  const { status, stdout, stderr } = spawnSync(
    process.execPath,
    ['--disallow-code-generation-from-strings', '--input-type=module', '--eval', asInThePage],
    { cwd: path.dirname(import.meta.dirname), encoding: 'utf8' },
  );
  expect({ status, stderr }).toMatchObject({ status: 0 });
  const { modules, panes } = JSON.parse(stdout) as { modules: number; panes: number };
  expect(modules).toBeGreaterThan(0);
  expect(panes).toBeGreaterThan(0);
});
