import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js';

const IMAGE_TYPES: readonly unknown[] = ['image/png', 'image/jpeg', 'image/webp', 'image/gif'];

/** The result of a tool as the agent gets it: its JSON, and the image that it may carry. */
export const toolResultContent = (result: unknown): CallToolResult['content'] => {
  if (typeof result !== 'object' || result === null || Array.isArray(result) || !('mcpImage' in result)) {
    return [{ type: 'text', text: toText(result) }];
  }
  const { mcpImage, ...rest } = result;
  const { data, mimeType } = (mcpImage ?? {}) as { data?: unknown; mimeType?: unknown };
  const content: CallToolResult['content'] = [{ type: 'text', text: toText(rest) }];
  if (typeof data === 'string' && data && typeof mimeType === 'string' && IMAGE_TYPES.includes(mimeType)) {
    content.push({ type: 'image', data, mimeType });
  }
  return content;
};

const toText = (value: unknown): string => JSON.stringify(value, null, 2) ?? 'null';
