import { LEGACY_MODEL_OPTIONS, MODEL_OPTIONS } from '@halvek/shared/domain/modelCatalog';
import { expect, test } from 'vitest';
import { bestForIn } from './modelWords.ts';

test('each model of the catalogue is described in Portuguese too', () => {
  const untold = [...MODEL_OPTIONS, ...LEGACY_MODEL_OPTIONS].filter(
    (model) => bestForIn('pt-BR', model) === bestForIn('en', model),
  );
  expect(untold.map(({ id }) => id)).toEqual([]);
});
