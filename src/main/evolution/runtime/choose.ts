import { EvolutionRuntimeError } from '../error.ts';
import type { EvolutionRuntime } from './contract.ts';

const DEFAULT_EVOLUTION_MODEL = 'sonnet';
const isClaudeModel = (model: string) => /^(?:sonnet|opus|haiku|fable|claude-[a-z\d.[\]-]+)$/i.test(model);

interface Options {
  env: NodeJS.ProcessEnv;
  scratchDir: string;
  signal: AbortSignal;
}

/**
 * Checks the variables now, and gives what makes the runtime when it is needed. What is unclear is refused: a mistyped
 * wish for the scripted one must not spend real money.
 */
export const evolutionRuntimeFromEnv = async (options: Options): Promise<() => Promise<EvolutionRuntime>> => {
  const { env, scratchDir, signal } = options;
  const name = env.EVU_EVOLUTION_RUNTIME?.trim();
  const script = env.EVU_EVOLUTION_SCRIPT?.trim();
  const model = env.EVU_EVOLUTION_MODEL?.trim() || DEFAULT_EVOLUTION_MODEL;

  if (name === 'fake') {
    const { FakeEvolutionRuntime, loadFakeEvolutionScript } = await import('./scripted.ts');
    const runtime = new FakeEvolutionRuntime(script ? loadFakeEvolutionScript(script) : {}, signal);
    return async () => runtime;
  }
  if (name) {
    throw new EvolutionRuntimeError(
      `EVU_EVOLUTION_RUNTIME="${name}" is not an evolution runtime. Use "fake" (with EVU_EVOLUTION_SCRIPT) or unset it.`,
    );
  }
  if (script) {
    throw new EvolutionRuntimeError(
      'EVU_EVOLUTION_SCRIPT needs EVU_EVOLUTION_RUNTIME=fake. Without it the engine would run the REAL claude CLI and ignore the script.',
    );
  }
  if (!isClaudeModel(model)) {
    throw new EvolutionRuntimeError(
      `EVU_EVOLUTION_MODEL="${model}" is not a Claude model. The Evolution Engine runs on Claude only.`,
    );
  }
  return async () => new (await import('./claude.ts')).ClaudeEvolutionRuntime({ model, scratchDir, signal, env });
};
