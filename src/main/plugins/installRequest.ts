/** What the marketplace's client may ask for: an exact version of a package, or an approved ref of a repository. */
import type { PluginOrigin } from '@halvek/shared/domain/plugin';
import { z } from 'zod';
import { PluginError } from '../state/core/errors.ts';

const NPM_NAME = /^(?:@[a-z0-9][a-z0-9._-]{0,213}\/)?[a-z0-9][a-z0-9._-]{0,213}$/;
/** What the registry has: a name, and maybe a version, a range or a tag. npm would take a repository or a folder too. */
export const NPM_PACKAGE = new RegExp(String.raw`${NPM_NAME.source.slice(0, -1)}(?:@(?!\.)[\w.^~<>=*| +-]*)?$`);
const EXACT_SEMVER = /^\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]+)?(?:\+[0-9A-Za-z.-]+)?$/;
const SEGMENT = /^[a-z0-9][a-z0-9-]{1,37}[a-z0-9]$/;

const version = z.string().regex(EXACT_SEMVER, 'version must be an exact version');
const segment = z.string().regex(SEGMENT, 'handle and slug must be 3 to 39 lower-case letters, digits and hyphens');

export const InstallRequest = z.object({
  source: z.discriminatedUnion('type', [
    z.object({ type: z.literal('npm'), package: z.string().regex(NPM_NAME, 'package must be an npm name'), version }),
    z.object({ type: z.literal('git'), url: z.string().max(300), ref: z.string().min(7).max(200) }),
  ]),
  marketplace: z.object({ handle: segment, slug: segment, version }),
});
export type InstallRequest = z.infer<typeof InstallRequest>;

const assertSafeGitUrl = (text: string): string => {
  const url = URL.parse(text);
  if (!url) throw new PluginError('PLUGIN_INVALID_SOURCE', 'a URL do repositório não é válida');
  if (url.protocol !== 'https:' || url.username || url.password) {
    throw new PluginError('PLUGIN_INVALID_SOURCE', 'só repositórios https:// sem credenciais são aceitos');
  }
  return url.href;
};

export const toPluginOrigin = ({ source, marketplace }: InstallRequest): PluginOrigin =>
  source.type === 'npm'
    ? { kind: 'npm', value: `${source.package}@${source.version}`, marketplace }
    : { kind: 'git', value: assertSafeGitUrl(source.url), ref: source.ref, marketplace };
