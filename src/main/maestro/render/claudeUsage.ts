import { readUsage } from '../../cli/headless/events.ts';
import { ResponseOutput } from '../../cli/headless/responseOutput.ts';
import { UsageDeduper } from '../../cli/headless/usageDeduper.ts';
import { countOf, type JsonObject, objectOf, textOf } from '../../common/jsonFields.ts';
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

const restOf = (output: number): MaestroUsage | null =>
  output > 0 ? { input: 0, output, cacheRead: 0, cacheWrite: 0, isRest: true } : null;
