/** Has a model of the own agent's gateway split a mission into steps. Whatever goes wrong, the mission is one step. */
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { cutText } from '@halvek/shared/values';
import { z } from 'zod';
import { urlWithoutQuery } from '../../actionSafety/urlWithoutQuery.ts';
import { MAX_GOAL_CHARS, MAX_TITLE_CHARS } from './frame.ts';

const PLANNER_MODEL = 'evu-core';
const PLANNER_TIMEOUT_MS = 20_000;
const SYSTEM_PROMPT = [
  'You turn one browser mission into an ordered plan of verifiable steps.',
  'Answer with a JSON object and nothing else: {"steps":[{"kind":"...","intent":"...","successCriterion":"...","goal":"..."}]}',
  'Rules for every step:',
  '- "kind" is exactly one of "navigate" (follow a link to another page), "find" (locate something on the page already open), "read" (take the answer from what is on screen).',
  '- "intent": one imperative sentence, at most 200 characters, saying what this step does.',
  '- "successCriterion": what must be OBSERVABLE ON THE PAGE once the step has landed, at most 200 characters. Another model checks it while seeing only the page, so describe something visible, never an internal state.',
  '- "goal": the instruction handed to the executor of that one step, at most 400 characters.',
  'The executor can only follow links already present on the page and read text. It never types, submits a form, presses a key, or clicks anything it cannot verify.',
  'You are told the mission and the page the run starts on, and you cannot see that page. Never invent link names, prices, menu labels or any other fact about it.',
  'Order the steps, do not repeat one, and use the fewest that reach the mission. The last step is the one that produces the answer.',
].join('\n');

const words = (max: number) =>
  z
    .string()
    .regex(/\S/)
    .transform((text) => cutText(text, max));
const PlanStep = z.object({
  kind: z.enum(['navigate', 'find', 'read']),
  intent: words(200),
  successCriterion: words(200),
  goal: words(MAX_GOAL_CHARS),
});
export type PlanStep = z.infer<typeof PlanStep>;

interface PlannerInput {
  mission: string;
  start: { url: string; title: string };
  maxSteps: number;
}

const Credentials = z.object({
  agentKey: z.string().min(1),
  deviceId: z.string().min(1),
  gatewayUrl: z.string().min(1),
});
const Completion = z.object({
  choices: z.tuple([z.object({ message: z.object({ content: z.string() }) })], z.unknown()),
});

/** At each use, so that a login or logout of that CLI counts at once. */
const readEvuGatewayCredentials = async () => {
  const file = process.env.EVU_AGENT_AUTH || path.join(homedir(), '.evu-agent/auth.json');
  return Credentials.parse({
    gatewayUrl: process.env.EVU_AGENT_GATEWAY_URL,
    ...JSON.parse(await readFile(file, 'utf8')),
  });
};

const askGateway = async ({ mission, start, maxSteps }: PlannerInput): Promise<string> => {
  const { agentKey, deviceId, gatewayUrl } = await readEvuGatewayCredentials();
  const request = [
    `Mission: ${cutText(mission, MAX_GOAL_CHARS)}`,
    `Start page title: ${cutText(start.title, MAX_TITLE_CHARS)}`,
    `Start page URL: ${cutText(urlWithoutQuery(start.url), 400)}`,
    `Maximum steps: ${maxSteps}`,
  ];
  const response = await fetch(`${gatewayUrl.replace(/\/+$/, '')}/v1/chat/completions`, {
    method: 'POST',
    headers: {
      Authorization: `Bearer ${agentKey}`,
      'X-EVU-Device-Id': deviceId,
      'Content-Type': 'application/json',
      Accept: 'application/json',
    },
    body: JSON.stringify({
      model: PLANNER_MODEL,
      stream: false,
      temperature: 0,
      max_tokens: Math.min(2000, 256 + 160 * maxSteps),
      response_format: { type: 'json_object' },
      messages: [
        { role: 'system', content: SYSTEM_PROMPT },
        { role: 'user', content: request.join('\n') },
      ],
    }),
    signal: AbortSignal.timeout(PLANNER_TIMEOUT_MS),
  });
  if (!response.ok) throw new Error(`The gateway answered ${response.status}.`);
  return Completion.parse(await response.json()).choices[0].message.content;
};

/** One wrong step among those that are kept spoils the whole plan. */
const parsePlan = (answer: string, maxSteps: number): PlanStep[] => {
  const json = JSON.parse(answer.trim().replace(/^```(?:json)?(.*)```$/is, '$1'));
  const steps = z.array(z.unknown()).parse(Array.isArray(json) ? json : json.steps);
  return z.array(PlanStep).min(1).parse(steps.slice(0, maxSteps));
};

export const planMission = async (input: PlannerInput): Promise<PlanStep[]> => {
  try {
    return parsePlan(await askGateway(input), input.maxSteps);
  } catch {
    const { mission } = input;
    return [{ kind: 'find', intent: mission, successCriterion: mission, goal: cutText(mission, MAX_GOAL_CHARS) }];
  }
};
