import { expect, test } from 'vitest';
import { type JourneyChange, readChanges, writeChanges } from './journeyChange.ts';

test.each<[string, ...JourneyChange[]]>([
  ['stage "a" was removed; moved to "b"', { kind: 'stageRemoved', from: 'a', to: 'b' }],
  ['active → won', { kind: 'botStatus', from: 'active', to: 'won' }],
  ['nothing before 1970-01-01T00:00:01.000Z', { kind: 'postponed', at: 1000 }],
  [
    'stage a → b; status paused → lost; label edited; fields edited: role, company; not before 1970-01-01T00:00:01.000Z',
    { kind: 'stage', from: 'a', to: 'b' },
    { kind: 'status', from: 'paused', to: 'lost' },
    { kind: 'label' },
    { kind: 'fields', keys: ['role', 'company'] },
    { kind: 'notBefore', at: 1000 },
  ],
])('%s', (text, ...changes) => {
  expect(writeChanges(...changes)).toBe(text);
  expect(readChanges(text)).toEqual(changes);
});
