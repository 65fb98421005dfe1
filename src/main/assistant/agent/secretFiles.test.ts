import { expect, test } from 'vitest';
import { isSecretFile } from './secretFiles.ts';

test.each([
  [true, ['.env', '.ENV.local', '.env~', '.env.bak', '.env-prod', '.envrc', 'prod.env', '.git/.env.example']],
  [true, ['id_rsa', 'id_rsa.old', 'server.key.bak', 'server.example.key', 'release.jks', '.aws/config', '.npmrc']],
  [
    true,
    ['credentials.json', 'config/Secrets.yml', 'config/credentials.yml.enc', 'serviceAccountKey.json', 'senhas.txt'],
  ],
  [true, ['terraform.tfstate.backup', 'prod.tfvars', '.codex/auth.json', '.git/config']],
  [false, ['.env.example', '.env.local.sample', 'secrets.example.yml', 'src/environment.ts', 'package.json', '']],
  [false, ['src/credentials.ts', 'src/secrets/index.ts', 'docs/secrets.md', 'tokens.json', 'locales/en/password.json']],
])('a file that may hold keys is told by its name: %s', (isSecret, files) =>
  expect(files.filter((file) => isSecretFile(file) !== isSecret)).toEqual([]),
);
