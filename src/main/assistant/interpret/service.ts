import type { HalvekInterpretInput } from '@halvek/shared/ipc/halvek';
import type { Settings } from '@halvek/shared/ipc/settings';
import { type JsonObject, listOf, objectOf, shownOf } from '../../common/jsonFields.ts';
import { postToBackend, type VoiceCredentials } from '../../voice/backend.ts';
import { postToOpenAi, resolveOpenAiKey } from '../../voice/openAi.ts';
import { interpretationPrompt } from '../prompts.ts';
import { interpretHalvekRules, type RulesResult } from '../rules/interpret.ts';
import { parseLlmOutput } from './modelReply.ts';

const INTERPRET_TIMEOUT_MS = 20_000;
const OPENAI_MODEL = 'gpt-4o-mini';

/** null for every failure: the next interpreter has its turn. */
const resultOf = (request: Promise<Response>, contentOf: (body: JsonObject) => unknown) =>
  request
    .then(async (response) => {
      const body = objectOf(await response.json());
      return response.ok ? parseLlmOutput(shownOf(contentOf(body), '')) : null;
    })
    .catch(() => null);

const askBackend = (credentials: VoiceCredentials, system: string, transcript: string) =>
  resultOf(
    postToBackend(credentials, '/v1/voice/interpret', { system, transcript }, INTERPRET_TIMEOUT_MS),
    (body) => body['content'],
  );

const askOpenAi = (key: string, system: string, transcript: string) => {
  const messages = [
    { role: 'system', content: system },
    { role: 'user', content: transcript },
  ];
  const order = { model: OPENAI_MODEL, temperature: 0, response_format: { type: 'json_object' }, messages };
  return resultOf(
    postToOpenAi('openAiChat', key, order, INTERPRET_TIMEOUT_MS),
    (body) => objectOf(listOf(body['choices'])[0]?.['message'])['content'],
  );
};

/** Asks the voice backend, then OpenAI, then the rules, which always answer. */
export const interpret = async (
  { transcript, context }: HalvekInterpretInput,
  settings: Pick<Settings, 'openaiApiKey'>,
  credentials: VoiceCredentials | null,
  evaded: string | null = null,
): Promise<RulesResult> => {
  const system = interpretationPrompt(context, evaded);
  const key = resolveOpenAiKey(settings);
  return (
    (credentials && (await askBackend(credentials, system, transcript))) ??
    (key ? await askOpenAi(key, system, transcript) : null) ??
    interpretHalvekRules(transcript, context)
  );
};
