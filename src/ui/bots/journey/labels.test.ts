import { expect, test } from 'vitest';
import { samplePlaybook } from '../../fakeBridge/schedules.ts';
import { currentText } from '../texts.ts';
import { eventText } from './labels.ts';

test.each([
  ['edited', 'stage visit → engage; label edited', 'Stage: Visit → Engage; Name edited'],
  ['status', 'active → opted_out', 'Status: Active → Opted out'],
  ['edited', 'active → opted_out', 'active → opted_out'],
  ['edited', 'stage visit → engage; something else', 'stage visit → engage; something else'],
  ['action', 'label edited', 'label edited'],
] as const)('%s: "%s"', (type, text, shown) => {
  expect(eventText(currentText(), { type, text }, samplePlaybook)).toBe(shown);
});
