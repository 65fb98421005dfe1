import type { FigmaMode } from '@halvek/shared/domain/integrations';

export const FIGMA_SKILL_ID = 'figma-to-frontend';

interface ImportParameters {
  serverName: string;
  mode: FigmaMode;
  url: string;
  fileKey: string;
  nodeId: string | null;
  destinationPath: string;
  instructions?: string | undefined;
  cardId: string | null;
  evidenceDir: string;
}

export const buildImportPrompt = (given: ImportParameters): string => {
  const { serverName, mode, url, fileKey, nodeId, destinationPath, instructions, cardId, evidenceDir } = given;
  const tools =
    mode === 'token'
      ? '`get_figma_data` (structure and variables) and `download_figma_images` (assets and the frame PNG at 2x)'
      : '`get_metadata`, `get_variable_defs`, `get_code` and `get_screenshot` (the frame image)';
  return [
    `Import a Figma layout into this project. First read the skill at \`.evu/skills/${FIGMA_SKILL_ID}/SKILL.md\`: it is the procedure, and the following lines are the parameters of this import.`,
    '## Parameters',
    `- Figma URL: ${url}`,
    `- File key: ${fileKey}`,
    `- Node id: ${nodeId ?? '(none: the URL points at the whole file. Import the main frame, and say which frame you picked)'}`,
    `- MCP server to use: \`${serverName}\` (${mode} mode). Call ${tools}. Never call the Figma REST API directly and never ask for a token: the system has already wired this server into your configuration.`,
    `- Destination: \`${destinationPath}\` (relative to the workspace root)`,
    cardId &&
      `- Board card: ${cardId}. Keep its \`docs\` updated with \`board_card_update\`, and attach the evidence with \`board_card_attach\`.`,
    instructions && `- Extra instructions from the user: ${instructions}`,
    '## What to do',
    '1. Read the node through the MCP server: structure, auto-layout, variables and tokens, text. Export the assets that you need at 2x.',
    "2. Implement it faithfully at the destination with the project's own stack and design system. Inspect the repository first (framework, styling, component library, tokens), and reuse existing components and tokens instead of hard-coded values.",
    '3. Fidelity check (mandatory): export the frame PNG through the MCP server, render your implementation and take a screenshot at the same width. Compare them side by side (spacing, typography, colours, radii, shadows) and iterate until the match is ≥ 95%, or else say exactly what is off and why.',
    `4. Write into \`${evidenceDir}\` the frame export, the screenshot of your implementation and a short comparison note named \`figma-import-report.md\`. The system attaches whatever lands there to the board card.`,
    '5. At the end, report what was implemented, which tokens and components were reused, the fidelity reached and anything left open.',
    'Do not commit and do not switch branches.',
  ]
    .filter(Boolean)
    .join('\n');
};
