// Notes its arguments, and ends as the scene says.
import { appendFileSync } from 'node:fs';

const { stdout = 'OK', stderr = '' } = JSON.parse(process.env.SCENE);
const call = { argv: process.argv.slice(2), args: JSON.parse(process.env.EVU_DESKTOP_ARGS ?? 'null') };
appendFileSync(process.env.LOG, `${JSON.stringify(call)}\n`);
process.stdout.write(stdout);
process.stderr.write(stderr);
process.exitCode = stderr ? 1 : 0;
