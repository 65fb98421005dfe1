import { countOf, type JsonObject, objectOf } from '../../common/jsonFields.ts';

/**
 * How much more Claude Code's model has written than the first event of a response told, where the output is still 1. The
 * piece that ends the response tells, if the CLI was asked for pieces; the result of the turn would be too late for a
 * budget, as a turn can last for a whole mission.
 */
export class ResponseOutput {
  #counted = 0;

  /** What the first event told. */
  begin(output: number): void {
    this.#counted = output;
  }

  /** What an event adds. Those of sub-agents come in between, and tell nothing of their end. */
  more({ type: kind, event, parent_tool_use_id: parent }: JsonObject): number {
    if (kind !== 'stream_event' || parent) return 0;
    const { type, usage } = objectOf(event);
    if (type === 'message_start') this.#counted = 0;
    if (type !== 'message_delta') return 0;
    const more = Math.max(0, countOf(objectOf(usage)['output_tokens']) - this.#counted);
    this.#counted += more;
    return more;
  }
}
