import { expect, test } from 'vitest';
import { AgentGenome, GenomeField, genomeFieldValue, nextVersionLabel } from './genome.ts';

const stored = { systemPrompt: 'Build.', adapter: 'claude', model: 'sonnet', effort: 'high' };

test('every genome has lists of its own', () => {
  AgentGenome.parse(stored).sensitive.secrets.push('TOKEN');
  AgentGenome.parse(stored).tools.push({ name: 'deploy', params: {} });
  expect(AgentGenome.parse(stored)).toMatchObject({
    tools: [],
    sensitive: { permissions: [], secrets: [], production: false, securityPolicy: [] },
  });
});

test('every field that a comparison names has a value', () => {
  const genome = AgentGenome.parse({ ...stored, sensitive: { production: true } });
  expect(GenomeField.options.filter((field) => genomeFieldValue(genome, field) === undefined)).toEqual([]);
  expect(genomeFieldValue(genome, 'sensitive.production')).toBe(true);
});

const versions = (...labels: string[]) =>
  labels.map((label) => {
    const [major = 0, minor = 0] = label.split('.').map(Number);
    return { major, minor };
  });

test.each([
  // existing versions, the parent among them, origin, label
  [['1.0', '1.1'], undefined, 'evolution', 'v1.0'],
  [[], '1.0', 'catalog_update', 'v1.0'],
  [['1.0', '1.1', '1.2'], '1.0', 'evolution', 'v1.3'],
  [['1.0', '1.1', '1.2', '1.3', '2.0'], '1.3', 'catalog_update', 'v3.0'],
  [['1.0', '1.5', '2.0'], '2.0', 'manual', 'v2.1'],
  [['1.9', '1.10'], '1.9', 'evolution', 'v1.11'],
] as const)('after %j, from %s by %s: %s', (existing, parent, origin, label) => {
  const next = nextVersionLabel(versions(...existing), parent && versions(parent)[0], origin);
  expect(next.label).toBe(label);
  expect(`v${next.major}.${next.minor}`).toBe(label);
});
