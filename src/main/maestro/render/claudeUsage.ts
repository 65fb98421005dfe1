import { readUsage } from '../../cli/headless/events.ts';
import { ResponseOutput } from '../../cli/headless/responseOutput.ts';
import { UsageDeduper } from '../../cli/headless/usageDeduper.ts';
import { exactUsd } from '@halvek/shared/domain/pricing';
import { countOf, type JsonObject, numberOf, objectOf, textOf } from '../../common/jsonFields.ts';
import type { MaestroUsage } from '../contract.ts';

/**
 * What each event of Claude Code adds to the tokens of its run. One response comes as several events, each with the same
 * id and the counts from its start. Its output is known at its end, and at the latest from the turn's result.
 */
export class ClaudeUsage {
  readonly #counted = new UsageDeduper();
  readonly #response = new ResponseOutput();
  #model: string | undefined;
  #outputOfTurn = 0;
  /** In US dollars, at our prices; after a turn, what the CLI says. */
  #booked = 0;

  read(event: JsonObject): MaestroUsage | null {
    const before = this.#model;
    const usage = this.#added(event);
    const model = this.#model;
    if (!model) return usage;
    if (model !== before) return { ...NOTHING_MORE, model }; // named from the start, which uses nothing
    if (usage) this.#booked += exactUsd(model, { ...usage, inputTokens: usage.input, outputTokens: usage.output });
    const cost = event['type'] === 'result' ? numberOf(event['total_cost_usd']) : undefined;
    if (cost === undefined) return usage && { ...usage, model };
    const correction = cost - this.#booked;
    this.#booked = cost;
    return { ...(usage ?? NOTHING_MORE), model, correction };
  }

  #added(event: JsonObject): MaestroUsage | null {
    if (event['type'] === 'system' && event['subtype'] === 'init') {
      this.#model = textOf(event['model'])?.replace(/\[\w+\]$/, ''); // "[1m]" names the context, not the model
    } else if (event['type'] === 'assistant') {
      const { id, usage } = objectOf(event['message']);
      const used = readUsage(usage);
      if (!used || !this.#counted.isNew(textOf(id))) return null;
      this.#outputOfTurn += used.output;
      if (!event['parent_tool_use_id']) this.#response.begin(used.output);
      return used;
    } else if (event['type'] === 'result') {
      const rest = countOf(objectOf(event['usage'])['output_tokens']) - this.#outputOfTurn;
      this.#outputOfTurn = 0;
      return restOf(rest);
    }
    const more = this.#response.more(event);
    this.#outputOfTurn += more;
    return restOf(more);
  }
}

const NOTHING_MORE: MaestroUsage = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, isRest: true };

const restOf = (output: number): MaestroUsage | null => (output > 0 ? { ...NOTHING_MORE, output } : null);
