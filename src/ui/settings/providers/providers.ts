/** The agent programs of other vendors: their order, and how a person would install them. */
export const PROVIDER_ADAPTERS = ['claude', 'codex', 'gemini', 'grok', 'cursor'] as const;
export type LoginAdapter = (typeof PROVIDER_ADAPTERS)[number];

export const INSTALL_COMMAND: Readonly<Record<LoginAdapter, string>> = {
  claude: 'npm install -g @anthropic-ai/claude-code',
  codex: 'npm install -g @openai/codex',
  gemini: 'npm install -g @google/gemini-cli',
  grok: 'curl -fsSL https://x.ai/cli/install.sh | bash',
  cursor: 'curl https://cursor.com/install -fsS | bash',
};
