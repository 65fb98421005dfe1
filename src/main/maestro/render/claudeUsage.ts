import { readUsage } from '../../cli/headless/events.ts';
import { UsageDeduper } from '../../cli/headless/usageDeduper.ts';
import { countOf, type JsonObject, objectOf, textOf } from '../../common/jsonFields.ts';
import type { MaestroUsage } from '../contract.ts';

/**
 * What each event of Claude Code adds to the tokens of its run. One response comes as several events, each with the same
 * id and the counts from its start, where the output is still 1. All of its output is told by the piece that ends it, if
 * the CLI was asked for pieces, else by the turn's result: too late for a budget, as a turn can last for the whole mission.
 */
export class ClaudeUsage {
  readonly #counted = new UsageDeduper();
  #model: string | undefined;
  #outputOfTurn = 0;
  #outputOfResponse = 0;

  read(event: JsonObject): MaestroUsage | null {
    const usage = this.#added(event);
    return usage && this.#model ? { ...usage, model: this.#model } : usage;
  }

  #added(event: JsonObject): MaestroUsage | null {
    if (event['type'] === 'system' && event['subtype'] === 'init') {
      this.#model = textOf(event['model'])?.replace(/\[\w+\]$/, ''); // "[1m]" names the context, not the model
    } else if (event['type'] === 'assistant') {
      const { id, usage } = objectOf(event['message']);
      const used = readUsage(usage);
      if (!used || !this.#counted.isNew(textOf(id))) return null;
      this.#outputOfTurn += used.output;
      if (!event['parent_tool_use_id']) this.#outputOfResponse = used.output;
      return used;
    } else if (event['type'] === 'stream_event' && !event['parent_tool_use_id']) {
      const { type, usage } = objectOf(event['event']);
      if (type === 'message_start') this.#outputOfResponse = 0;
      if (type !== 'message_delta') return null;
      const more = countOf(objectOf(usage)['output_tokens']) - this.#outputOfResponse;
      this.#outputOfResponse += Math.max(0, more);
      this.#outputOfTurn += Math.max(0, more);
      return restOf(more);
    } else if (event['type'] === 'result') {
      const rest = countOf(objectOf(event['usage'])['output_tokens']) - this.#outputOfTurn;
      this.#outputOfTurn = 0;
      return restOf(rest);
    }
    return null;
  }
}

const restOf = (output: number): MaestroUsage | null =>
  output > 0 ? { input: 0, output, cacheRead: 0, cacheWrite: 0, isRest: true } : null;
