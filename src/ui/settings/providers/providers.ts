import { VendorAdapterId } from '@halvek/shared/domain/adapter';

export const PROVIDER_ADAPTERS = VendorAdapterId.options;

/** How a person would install them on most machines; `evu.setup.detect` tells what works on this one. */
export const INSTALL_COMMAND: Readonly<Record<VendorAdapterId, string>> = {
  claude: 'npm install -g @anthropic-ai/claude-code',
  codex: 'npm install -g @openai/codex',
  gemini: 'npm install -g @google/gemini-cli',
  grok: 'curl -fsSL https://x.ai/cli/install.sh | bash',
  cursor: 'curl https://cursor.com/install -fsS | bash',
};
