const DENIED_ATTACHMENT_DIR_SEGMENTS = ['.ssh', '.aws', '.gnupg', '.docker', '.kube'];
const DENIED_ATTACHMENT_FILENAMES = [
  'evu-agent-key.enc',
  'figma-oauth.json',
  'integrations-oauth.json',
  '.credentials.json',
  '.git-credentials',
  '.netrc',
  '.npmrc',
  'credentials',
];
const DENIED_ATTACHMENT_FILE_PATTERNS = [/^\.env(\.|$)/, /^id_(rsa|dsa|ecdsa|ed25519)/, /\.(pem|ppk|key)$/];

/** Whether a file looks like one that holds credentials: an agent must not attach it. `file` is its real path. */
export const isDeniedAttachmentSource = (file: string): boolean => {
  const parts = file
    .toLowerCase()
    .split(/[/\\]+/)
    .filter(Boolean);
  const name = parts.at(-1);
  return (
    name !== undefined &&
    (parts.some((part) => DENIED_ATTACHMENT_DIR_SEGMENTS.includes(part)) ||
      DENIED_ATTACHMENT_FILENAMES.includes(name) ||
      DENIED_ATTACHMENT_FILE_PATTERNS.some((pattern) => pattern.test(name)))
  );
};
