/**
 * Runs the named npm scripts' tests, and the files that failed once more, alone. One unsteady test must not throw away a
 * day's work, and must not hide either: it is named at the end, and is a fault to mend at its cause.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import path from 'node:path';

interface FileResult {
  name: string;
  status: string;
  assertionResults: { fullName: string; status: string }[];
}

const report = path.resolve('dist/tests.json');

const run = (script: string, ...files: string[]) => {
  rmSync(report, { force: true });
  const options = ['--reporter=default', '--reporter=json', `--outputFile=${report}`];
  const { status } = spawnSync('npm', ['run', script, '--', ...options, ...files], {
    stdio: ['ignore', 'inherit', 'inherit'],
  });
  const results: FileResult[] = existsSync(report) ? JSON.parse(readFileSync(report, 'utf8')).testResults : [];
  return { ok: status === 0 && results.length > 0, results };
};

const testsOf = (files: FileResult[], status: string) =>
  files.flatMap(({ assertionResults }) => assertionResults.filter((test) => test.status === status));

const final: FileResult[] = [];
const unsteady: string[] = [];
let failed = false;

for (const script of process.argv.slice(2)) {
  const first = run(script);
  const red = first.results.filter(({ status }) => status === 'failed');
  final.push(...first.results.filter((file) => !red.includes(file)));
  if (!first.ok && red.length === 0) failed = true; // no file is to blame, as when nothing could be installed
  for (const file of red) {
    const name = path.relative('.', file.name);
    console.log(`\nOnce more, alone: ${name}`);
    const second = run(script, file.name);
    final.push(...(second.results.length > 0 ? second.results : [file]));
    if (second.ok)
      unsteady.push(
        `${name}: ${testsOf([file], 'failed')
          .map(({ fullName }) => fullName)
          .join('; ')}`,
      );
    else failed = true;
  }
}

for (const line of unsteady) console.log(`UNSTEADY ${line}`);
const skipped = testsOf(final, 'skipped').length;
console.log(
  `${testsOf(final, 'passed').length} passed, ${testsOf(final, 'failed').length} failed${skipped ? `, ${skipped} skipped` : ''}`,
);
process.exitCode = failed ? 1 : 0;
