/** Stands in for every agent CLI: the first argument is its name. See `scenario.ts` for what it can be told to do. */
import { playAnalyst } from './analyst.ts';
import { DIALECTS } from './dialects/index.ts';
import { playPane } from './pane.ts';
import { answerProbe } from './probes.ts';
import { log, partFor, workFolder } from './scenario.ts';
import { playStream } from './stream.ts';

const [given = '', ...args] = process.argv.slice(2);
const name = given === 'agent' ? 'cursor-agent' : given;
const inPane = process.stdin.isTTY;

log({ event: 'start', name, args, cwd: workFolder(), pid: process.pid, env: Object.keys(process.env) });
await answerProbe(name, args);

const VENDOR_KEYS = ['OPENAI_API_KEY', 'ANTHROPIC_API_KEY', 'GEMINI_API_KEY', 'XAI_API_KEY', 'CURSOR_API_KEY'];
if (name === 'evu-agent' && VENDOR_KEYS.some((key) => process.env[key])) process.exit(9);

const play = inPane ? playPane : playStream;
if (name === 'claude' && args.includes('--system-prompt-file')) await playAnalyst(name, args, DIALECTS[name]!);
else await play(name, args, partFor(name, args, inPane), DIALECTS[name]!);
