/** A fake CLI without a terminal: it takes prompts and tells events as JSON lines. */
import { text } from 'node:stream/consumers';
import { lineSplitter } from '@halvek/shared/lines';
import type { Dialect } from './dialects/dialect.ts';
import { McpServers } from './mcp.ts';
import { botName, countRun, log, type Part, saveValue, script, type Step, withSaved } from './scenario.ts';
import { playSteps, playTurn, Prompts } from './turn.ts';

export const printLine = (event: object): void => void process.stdout.write(`${JSON.stringify(event)}\n`);

export const playStream = async (name: string, args: readonly string[], part: Part, dialect: Dialect) => {
  if (script.forgetsSessions && (args.includes('--resume') || args[1] === 'resume')) {
    console.error(
      name === 'gemini' ? 'Error resuming session: Invalid session identifier.' : 'Error: session not found',
    );
    process.exit(name === 'gemini' ? 42 : 1);
  }
  const bot = botName(args);
  const { prompt, takesMessages, ownNames, tell } = dialect.stream(args);
  const servers = new McpServers(name, dialect.servers(args), ownNames);
  const ask = () => Promise.reject(new Error('Questions need a terminal.'));
  const prompts = new Prompts(bot ?? name);

  if (takesMessages) {
    process.stdin.setEncoding('utf8').on(
      'data',
      lineSplitter((line) => readMessage(line, prompts)),
    );
    process.stdin.on('end', () => prompts.end());
  } else {
    prompts.add(prompt ?? (await text(process.stdin)));
    prompts.end();
  }

  await playSteps(part.start, { tell, servers, ask, signal: new AbortController().signal });
  let isFine = true;
  let isNew = !args.includes('--resume') && args[1] !== 'resume';
  for (let next = await prompts.next(); next; next = await prompts.next()) {
    const [, mission] = /^missionId: (\S+)$/m.exec(next.prompt) ?? [];
    if (mission) saveValue('mission', mission);
    const steps = part.turns[countRun(bot ?? name)] ?? [{ say: 'ok' }];
    isFine = await playTurn(next.prompt, bot ? withTask(steps, bot, next.prompt, isNew) : steps, {
      tell,
      servers,
      ask,
      signal: next.signal,
    });
    isNew = false;
  }
  await servers.close();
  process.exitCode = isFine || takesMessages ? 0 : 1;
};

/** In a bot's steps, "$task" is the last request of a peer that this conversation of its CLI has heard of. */
const withTask = (steps: Step[], bot: string, prompt: string, isNew: boolean): Step[] => {
  const name = `taskOf${bot.replace(/\W/g, '')}`;
  const task = [...prompt.matchAll(/^Task (\S+)\.$/gm)].at(-1)?.[1];
  if (task || isNew) saveValue(name, task ?? 'forgotten');
  return JSON.parse(JSON.stringify(steps).replace(/\$task\b/g, () => String(withSaved(`$${name}`)))) as Step[];
};

const readMessage = (line: string, prompts: Prompts) => {
  if (!line.trim()) return;
  const message = JSON.parse(line) as {
    type: string;
    request_id?: string;
    request?: { subtype: string };
    message?: { content: { type: string; text?: string }[] };
  };
  if (message.type === 'user') {
    prompts.add(message.message!.content.map((block) => block.text ?? `[${block.type}]`).join('\n'));
  } else if (message.request?.subtype === 'interrupt') {
    log({ event: 'interrupt', text: message.request_id });
    prompts.interrupt();
    printLine({ type: 'control_response', response: { subtype: 'success', request_id: message.request_id } });
  }
};
