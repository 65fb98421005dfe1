import { z } from 'zod';
import { Briefing } from '../../domain/contextEngine/briefing.ts';
import {
  ContextBlock,
  ContextEpisode,
  ContextEvent,
  ContextEventKind,
  ContextFact,
  ContextFactKind,
  ContextRecycle,
} from '../../domain/contextEngine/knowledge.ts';
import { ContextQuery, ContextSearchResult } from '../../domain/contextEngine/search.ts';
import { ContextEngineCompareRow, ContextEngineStats, ContextEngineStatus } from '../../domain/contextEngine/status.ts';
import { count } from '../../schema.ts';
import { channel } from '../channel.ts';
import { ContextEngineQuality } from '../records.ts';

const workspaceId = z.string().optional(); // absent: the active one
const missionId = z.string().optional();
const limit = (max: number, usual: number) => z.int().min(1).max(max).default(usual);

export const contextEngineChannels = {
  'contextEngine:status': channel(z.void(), ContextEngineStatus),
  'contextEngine:stats': channel(z.object({ workspaceId, missionId }), ContextEngineStats),
  'contextEngine:compare': channel(z.object({ workspaceId, limit: limit(50, 10) }), z.array(ContextEngineCompareRow)),
  'contextEngine:quality': channel(z.object({ workspaceId }), ContextEngineQuality),
  'contextEngine:search': channel(ContextQuery.extend({ workspaceId }), ContextSearchResult),
  'contextEngine:facts': channel(
    z.object({
      workspaceId,
      missionId,
      text: z.string().min(1).optional(), // only those that it finds, the best first; of these there is one page
      kind: ContextFactKind.optional(),
      includeInvalid: z.boolean().default(false),
      staleOnly: z.boolean().default(false),
      limit: limit(200, 50),
      offset: count().default(0),
    }),
    z.object({ facts: z.array(ContextFact), total: z.int() }),
  ),
  'contextEngine:factUpdate': channel(
    z.object({
      factId: z.string(),
      pinned: z.boolean().optional(),
      confidence: z.number().min(0).max(1).optional(),
      invalidate: z.boolean().optional(),
    }),
    ContextFact,
  ),
  'contextEngine:episodes': channel(
    z.object({ workspaceId, missionId, limit: limit(200, 50) }),
    z.array(ContextEpisode),
  ),
  'contextEngine:briefings': channel(
    z.object({ workspaceId, missionId, paneId: z.string().optional(), limit: limit(100, 20) }),
    z.array(Briefing),
  ),
  'contextEngine:blocks': channel(z.object({ workspaceId, missionId }), z.array(ContextBlock)),
  'contextEngine:recycles': channel(
    z.object({ workspaceId, missionId, limit: limit(100, 20) }),
    z.array(ContextRecycle),
  ),
  'contextEngine:events': channel(
    z.object({ kind: ContextEventKind.optional(), limit: limit(500, 100) }),
    z.array(ContextEvent),
  ),
  'contextEngine:prune': channel(
    z.object({ workspaceId, compact: z.boolean().default(false) }),
    z.object({
      removed: z.object({ events: z.int(), artifactBodies: z.int(), facts: z.int() }),
      dbBytes: z.int(),
    }),
  ),
  'contextEngine:reset': channel(z.void(), z.object({ reset: z.boolean() })),
};
