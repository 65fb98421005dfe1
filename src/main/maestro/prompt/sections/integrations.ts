/** Outside services that the mission can reach. */
import type { PromptContext, PromptSection } from '../context.ts';

const FIGMA_TOOLS: Record<PromptContext['figma'][number]['mode'], string> = {
  token: 'get_figma_data (fetch structure and variables), download_figma_images',
  desktop: 'get_code (extract component code), get_variable_defs (tokens), get_screenshot, get_metadata',
  remote: 'get_code, get_variable_defs, get_screenshot, get_metadata (OAuth on the first call)',
};

/** An entry with its details, those without a value left out. */
const entry = (serverName: string, about: string, details: Record<string, string | null | undefined>): string =>
  [
    `\n- **${serverName}** (${about})`,
    ...Object.entries(details).flatMap(([label, text]) => (text ? [`  ${label}: ${text}`] : [])),
  ].join('\n');

export const figmaSources: PromptSection = ({ figma }) =>
  figma.length > 0
    ? `FIGMA DESIGN SOURCES (MCP)
This mission can reach the following Figma design sources through MCP servers:
${figma
  .map(({ serverName, name, mode, fileUrls, notes }) =>
    entry(serverName, `"${name}", mode: ${mode}`, {
      'Tools available': FIGMA_TOOLS[mode],
      Files: fileUrls.join(', '),
      Notes: notes,
    }),
  )
  .join('\n')}

PROCEDURE FOR DESIGN WORK
Before delegating ANY front-end task:
1. Read the design source to learn its structure, tokens, components and spacing.
2. Write concrete node URLs and the extracted tokens, spacing and typography into the executor's pane_send.
3. Name which server or source to use, by the server name above.
4. Have executors fetch frames through the Figma MCP server BEFORE coding.
5. Attach the skill figma-to-frontend to every front-end executor with skill_attach.
6. Have executors compare screenshots with the design, and iterate on the differences.
SECURITY: never paste tokens or secrets into prompts; credentials stay outside of these instructions.`
    : '';

export const nativeIntegrations: PromptSection = ({ supabase, vercel }) =>
  supabase.length + vercel.length > 0
    ? `NATIVE INTEGRATIONS (MCP)
This workspace has native Supabase and Vercel connections through MCP servers:
${[
  ...supabase.map(({ serverName, name, readOnly, projectRef, notes }) =>
    entry(serverName, `Supabase "${name}", ${readOnly ? 'read-only' : 'read-write'}`, {
      Project: projectRef || 'not pinned — pass the ref explicitly when the tool needs one',
      Notes: notes,
    }),
  ),
  ...vercel.map(({ serverName, name, authMode, authorized, projectName, projectId, teamId, notes }) =>
    entry(serverName, `Vercel "${name}", ${authMode}${authMode === 'oauth' && !authorized ? NOT_AUTHORIZED : ''}`, {
      Project: projectName || projectId || 'not pinned — pass the project explicitly when the tool needs one',
      Team: teamId,
      Notes: notes,
    }),
  ),
].join('\n')}

DEPLOY TARGETS (Vercel)
Every Vercel project deploys to three targets. Tell executors which one a task targets:
- production: the live domain; vercel --prod, or a push to the production branch
- preview: one deployment per branch or pull request; the default deploy
- development: local only; vercel dev and .env.local, never deployed
NEVER assume production when the brief does not say so.
SECURITY: never paste tokens, service-role keys or secrets into prompts.`
    : '';

const NOT_AUTHORIZED = ', NOT YET AUTHORIZED — tool calls will fail until the user completes the OAuth relay';
