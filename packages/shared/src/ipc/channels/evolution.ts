import { z } from 'zod';
import { EvolutionCandidate, EvolutionEvent } from '../../domain/evolution/candidate.ts';
import { AgentExecution } from '../../domain/evolution/execution.ts';
import { AgentLineage, AgentVersion } from '../../domain/evolution/genome.ts';
import { EvolutionSettings, EvolutionSettingsPatch } from '../../domain/evolution/settings.ts';
import {
  EvolutionAgentView,
  EvolutionAnalysisRefusal,
  EvolutionCompareView,
  EvolutionDetailView,
  EvolutionOverview,
  EvolutionVersionView,
} from '../../domain/evolution/views.ts';
import { text, trimmedText } from '../../schema.ts';
import { channel } from '../channel.ts';

const id = z.string().min(1);
const CandidateIdInput = z.object({ candidateId: id });
const reason = trimmedText(1, 2000);
const limit = z.int().min(1).max(200).default(50);
const before = z.number().optional(); // the time of the last row that the page before it held
const Promoted = z.object({ lineage: AgentLineage, version: AgentVersion });

export const evolutionChannels = {
  'evolution:overview': channel(z.void(), EvolutionOverview),
  'evolution:agent': channel(z.object({ agentId: id }), EvolutionAgentView),
  'evolution:version': channel(z.object({ versionId: id }), EvolutionVersionView),
  'evolution:compare': channel(z.object({ fromVersionId: id, toVersionId: id }), EvolutionCompareView),
  'evolution:evolutionDetail': channel(CandidateIdInput, EvolutionDetailView),
  'evolution:timeline': channel(
    z.object({ agentId: z.string().optional(), before, limit }),
    z.object({ events: z.array(EvolutionEvent), hasMore: z.boolean() }),
  ),
  'evolution:executions': channel(
    z.object({ agentId: z.string().optional(), versionId: z.string().optional(), before, limit }),
    z.object({ executions: z.array(AgentExecution), hasMore: z.boolean() }),
  ),
  'evolution:settingsGet': channel(z.void(), EvolutionSettings),
  'evolution:settingsSet': channel(EvolutionSettingsPatch, EvolutionSettings),
  'evolution:requestAnalysis': channel(
    z.object({ agentId: id, note: text(2000).optional() }),
    z.object({
      accepted: z.boolean(),
      eventId: z.string(),
      reason: z.string().nullable().optional(),
      code: EvolutionAnalysisRefusal.nullable().optional(),
    }),
  ),
  'evolution:approve': channel(
    CandidateIdInput.extend({ reason: text(2000).optional() }),
    z.object({ candidate: EvolutionCandidate }),
  ),
  'evolution:reject': channel(CandidateIdInput.extend({ reason }), z.object({ candidate: EvolutionCandidate })),
  'evolution:promote': channel(CandidateIdInput, Promoted.extend({ candidate: EvolutionCandidate })),
  'evolution:rollback': channel(z.object({ agentId: id, toVersionId: id, reason }), Promoted),
  'evolution:feedback': channel(
    z.object({ executionId: id, rating: z.enum(['up', 'down']), comment: text(2000).nullable().default(null) }),
    z.object({ execution: AgentExecution }),
  ),
};
