import { Bot } from '@halvek/shared/domain/bot/bot';
import type { TaughtSkillSummary } from '@halvek/shared/domain/teach/skill';
import { expect, test } from 'vitest';
import type { OvixAnswers } from '../ovix/protocol.ts';
import { FakeOvixRuntime } from '../ovix/scripted/runtime.ts';
import { skillHint } from './hint.ts';
import { ovixSkillGate } from './hintGate.ts';
import { skillSummary } from './testSkills.ts';

const bot = { id: 'ana', capability: Bot.shape.capability.parse({}) } as Bot;
/** The newest, "k10", is s1. */
const ten = Array.from({ length: 10 }, (_, at) => skillSummary(`k${at + 1}`, { updatedAt: at }));

const hintFor = (choice: string, yes: Record<string, number>, skills: TaughtSkillSummary[] = ten) => {
  const answers: OvixAnswers = { which_skill: { type: 'choice', choice, confidence: 0.95 } };
  for (const [name, noul] of Object.entries({ skill_fits: 0.9, ...yes })) answers[name] = { type: 'noul', noul };
  const port = new FakeOvixRuntime({ turns: [{ answers }] });
  port.start();
  return skillHint({ port, skillsForBot: async () => skills }, bot, 'Add a note', new AbortController().signal);
};

test.each([
  ['s2', { also_s1: 0.89 }, ['k9']],
  ['s2', { also_s1: 1, also_s2: 1, also_s4: 1, also_s5: 1 }, ['k9', 'k10', 'k7']],
  ['s2', { skill_fits: 0.6 }, []],
  ['none', { also_s1: 1 }, []],
  ['s9', {}, []],
])('the choice %s with %j points to %j', async (choice, yes, ids) => {
  const hint = await hintFor(choice, yes);
  expect(hint.match(/(?<=^skillId )\w+/gm) ?? []).toEqual(ids);
  expect(hint.startsWith('\n\n[EVU] ')).toBe(ids.length > 0);
  expect(hint.includes('side by side')).toBe(ids.length > 1);
});

test('long descriptions are shortened until the service takes the ask', async () => {
  const params = Array.from({ length: 20 }, () => ({
    name: '語'.repeat(60),
    description: '',
    required: true,
    example: null,
  }));
  const long = ten.map((skill) => ({ ...skill, params, description: '語'.repeat(400), whenToUse: '語'.repeat(500) }));
  expect(await hintFor('s1', {}, long)).toContain('skillId k10');
});

test.each([
  ['200', 200],
  ['50', 1500],
  ['5000', 1500],
  ['abc', 1500],
])('a wait of "%s" is %i ms', (value, waitMs) => {
  expect(ovixSkillGate({ EVU_OVIX_SKILL_WAIT_MS: value }).waitMs).toBe(waitMs);
});
