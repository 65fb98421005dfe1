import { expect, test } from 'vitest';
import { emptyStack, formatStack, ProjectStack } from './projectStack.ts';

test('only declared layers are listed, in their order', () => {
  expect(formatStack(emptyStack())).toBe('');
  expect(formatStack({ ...emptyStack(), infra: ['Docker', 'Nomad'], backend: [''] })).toBe(
    "\n\n[DECLARED STACK]\nThe user declared this project's technology below — treat it as ground truth unless direct " +
      'inspection of the repository contradicts it:\n- backend: \n- infra: Docker, Nomad\n',
  );
});

test('two stacks share no list', () => {
  ProjectStack.parse({}).backend.push('Go');
  emptyStack().backend.push('Go');
  expect(ProjectStack.parse({}).backend).toEqual([]);
});
