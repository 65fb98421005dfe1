import type { Mission } from '@halvek/shared/domain/mission';
import { findModelOption, isModelOption } from '@halvek/shared/domain/modelCatalog';
import { resolveModelPool, type Squad } from '@halvek/shared/domain/squad';
import { SaasBridgeError } from '../../common/saasBridgeError.ts';
import type { MissionAttachmentRegistry } from '../../missionChat/uploads.ts';
import type { AppState } from '../../state/index.ts';
import { badRequest, notFound, requireRecord } from '../http.ts';
import type { MissionBody } from './bodies.ts';

/** The state would quietly leave out a wrong choice; a program that sends one is to hear of it. */
const validateMissionModels = (
  state: Pick<AppState, 'squads'>,
  { modelPool, agentModels }: MissionBody,
  squad: Squad | null,
) => {
  const unknown = [...new Set([...modelPool, ...Object.values(agentModels)])].filter((id) => !isModelOption(id));
  if (unknown.length > 0) {
    throw badRequest(`Unknown model id(s): ${unknown.join(', ')}. See "models" in GET /api/catalog.`);
  }
  const pool = resolveModelPool(modelPool, squad?.modelPool);
  const { agents } = state.squads.catalog();
  for (const [agentId, model] of Object.entries(agentModels)) {
    if (!agents.some(({ id }) => id === agentId)) {
      throw badRequest(`"agentModels" references unknown agent "${agentId}".`);
    }
    if (squad && !squad.agentIds.includes(agentId)) {
      throw badRequest(`"agentModels" references agent "${agentId}", which is not part of squad "${squad.id}".`);
    }
    const ofItsCli = pool.filter((id) => findModelOption(id)?.adapter === findModelOption(model)?.adapter);
    if (ofItsCli.length > 0 && !ofItsCli.includes(model)) {
      throw badRequest(`Model "${model}" for agent "${agentId}" is outside the model pool (${pool.join(', ')}).`);
    }
  }
};

/** Creates the mission only when all that it names exists. One that then fails to start stays, as in the window. */
export const startRequestedMission = async (
  state: Pick<AppState, 'get' | 'missions' | 'squads'>,
  uploads: MissionAttachmentRegistry,
  body: MissionBody,
): Promise<Mission> => {
  const { maestro, attachmentIds, squadId, ...choices } = body;
  const workspaceId = body.workspaceId ?? state.get().activeWorkspaceId;
  if (workspaceId === null) throw notFound('There is no active workspace and none was given.');
  const { figmaSources } = requireRecord('Workspace', state.get().workspaces, workspaceId);
  const squad = state.squads.squadById(squadId);
  if (squadId !== null && !squad) throw notFound(`Squad "${squadId}" does not exist.`);
  validateMissionModels(state, body, squad);
  const foreign = body.figmaSourceIds.find((sourceId) => !figmaSources.some(({ id }) => id === sourceId));
  if (foreign) throw notFound(`Figma source "${foreign}" does not exist in this workspace.`);

  const { id } = await state.missions.createMission({
    ...choices,
    workspaceId,
    squadId,
    mode: body.mode ?? (squad ? 'squad' : 'free'),
    maxUsd: null,
    attachments: uploads.resolve(attachmentIds).map(({ attachment }) => attachment),
  });
  if (maestro) state.missions.setMissionMaestro(id, maestro);
  const mission = await state.missions.startMission(id);
  if (mission.status !== 'failed') return mission;
  throw new SaasBridgeError(409, 'MISSION_START_FAILED', mission.summary || 'The mission failed to start.');
};
