/** What the names and links that people give say. */

const GITHUB_WEB = /^https?:\/\/github\.com\/([^/]+)\/([^/]+?)(?:\.git)?(?:\/tree\/(.+?))?\/?$/i;
const GITHUB_SHORT = /^([\w.-]+)\/([\w.-]+)(?:\/(.+))?$/;

/** `tree` is what a web link names after "tree": a branch, and perhaps a folder in it. */
export const parseGitHub = (text: string) => {
  const isWeb = text.includes('://');
  const [, owner, name, rest] = (isWeb ? GITHUB_WEB : GITHUB_SHORT).exec(text) ?? [];
  if (!owner) return undefined;
  const address = `https://github.com/${owner}/${name}.git`;
  return {
    repository: `${owner}/${name}`,
    address,
    tree: isWeb ? rest : undefined,
    subfolder: isWeb ? undefined : rest,
  };
};

/** The id of a skill with this name. */
export const slug = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 60) || 'skill';

/** The id for a skill without a name at the root of this repository or archive. */
export const idOfSource = (address: string): string =>
  slug((address.split(/[/\\]/).findLast(Boolean) ?? '').replace(/\.(?:git|zip)$/i, ''));
