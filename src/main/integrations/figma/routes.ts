import { FigmaMode } from '@halvek/shared/domain/integrations';
import { z } from 'zod';
import { type BridgeRoute, routeTable } from '../../companion/http.ts';
import { readBody } from '../../companion/studio/bodies.ts';
import type { AppState } from '../../state/index.ts';
import { filledText, optionalText } from '../bodies.ts';
import { testFigmaConnection } from '../checks.ts';
import type { OAuthTokenStore } from '../oauth/tokenStore.ts';
import type { FigmaImportService } from './imports.ts';
import { deleteSource, requireSource, saveSource, sourceDto, workspaceFor } from './sources.ts';

const Source = z.object({
  kind: z.enum(FigmaMode.options, '"kind" must be one of token, desktop, remote.'),
  id: optionalText('id'),
  label: optionalText('label'),
  personalAccessToken: optionalText('personalAccessToken'),
});
const Test = z.object({ sourceId: filledText('Body must be {"sourceId": "<id>"}.') });
const targetId = (name: string) => z.string(`"target.${name}" must be a string.`).optional();
const Import = z.object({
  url: filledText('"url" is required.'),
  sourceId: filledText('"sourceId" is required.'),
  destinationPath: z.string('"destinationPath" is required.'),
  instructions: optionalText('instructions'),
  target: z
    .object({ missionId: targetId('missionId'), paneId: targetId('paneId') }, '"target" must be an object.')
    .nullish(),
});

/** A companion keeps the design sources of a workspace, and starts and follows imports. */
export const figmaRoutes = (
  state: Pick<AppState, 'get' | 'workspaces'>,
  oauth: OAuthTokenStore,
  imports: FigmaImportService,
): BridgeRoute => {
  const workspaceOf = (query: URLSearchParams) => workspaceFor(state, query.get('missionId'));
  return routeTable({
    'GET /api/integrations/figma': ({ query }) => ({ sources: workspaceOf(query).figmaSources.map(sourceDto) }),
    'PUT /api/integrations/figma': async ({ request, query }) => {
      const input = await readBody(request, Source);
      return { source: sourceDto(await saveSource(state, oauth, workspaceOf(query), input)) };
    },
    'DELETE /api/integrations/figma/:id': async ({ query }, id) => {
      await deleteSource(state, oauth, workspaceOf(query), id);
      return { ok: true };
    },
    'POST /api/integrations/figma/test': async ({ request, query }) => {
      const { sourceId } = await readBody(request, Test);
      const { user, ...result } = await testFigmaConnection(requireSource(workspaceOf(query), sourceId));
      return { ...result, ...(user && { user: { handle: user } }) };
    },
    'POST /api/figma/import': async ({ request }) => imports.startImport(await readBody(request, Import)),
    'GET /api/figma/imports': () => ({ imports: imports.listImports() }),
    'GET /api/figma/imports/:id': (_, id) => ({ import: imports.getImport(id) }),
  });
};
