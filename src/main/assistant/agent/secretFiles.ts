import path from 'node:path';
import { isDeniedPath } from '../../project/files/confine.ts';
import { isDeniedAttachmentSource } from '../../state/attachments/denied.ts';

/** A copy holds what the file held. */
const COPY = /(?:~|\.(?:bak|backup|old|orig|save|\d+))+$/i;
const TEMPLATE = /[._-](?:example|sample|template|dist)(?:\.\w+)?$/i;
const dataNamed = (words: string) =>
  new RegExp(`(?:^|[._-])(?:${words})[._-](?:.*\\.)?(?:json|ya?ml|toml|ini|cfg|conf|properties|txt|csv|xml|enc)$`, 'i');

/** Besides those that nobody may attach or edit either. */
const SETTINGS = [
  /^\.env(?![a-z])|^\.envrc$|\.env$/i,
  dataNamed('service[_-]?account(?:[_-]?key)?'),
  /^(?:[._]netrc|\.pypirc|\.pgpass|\.htpasswd)$/i,
  /\.(?:p12|pfx|jks|keystore|kdbx|tfstate|tfvars)$/i,
];
/** Words that may also be the subject of a page or a test, as in `locales/en/auth.json`. */
export const SECRET_WORDS = ['secret', 'credential', 'password', 'segredo', 'senha', 'auth.json'];
const SOUNDS_SECRET = [/^auth\.json$/i, dataNamed('secrets?|credentials?|passwords|segredos?|senhas?')];

/**
 * Whether a file of a project may hold keys or passwords, by its name. One that shows others what to fill in does not, nor one
 * that only sounds so and is tracked by git: all who work on the project get it.
 */
export const isSecretFile = (file: string, tracked?: ReadonlySet<string>): boolean => {
  const { dir, base } = path.parse(file);
  const name = base.replace(COPY, '');
  const isTemplate = TEMPLATE.test(name) && !/^id_|\.(?:pem|key|ppk)$/i.test(name);
  const asked = isTemplate ? dir : path.join(dir, name);
  return (
    isDeniedPath(asked) ||
    isDeniedAttachmentSource(asked) ||
    (!isTemplate && [...SETTINGS, ...(tracked?.has(file) ? [] : SOUNDS_SECRET)].some((pattern) => pattern.test(name)))
  );
};
