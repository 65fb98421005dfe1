import { expect, test } from 'vitest';
import { columnRole, inferColumnRole } from './columnRole.ts';

test.each([
  ['Backlog', 'backlog'],
  ['In development', 'dev'],
  ['Waiting for Security', 'sec_wait'],
  ['Security review', 'sec_test'],
  ['Waiting for QA', 'qa_wait'],
  ['In test', 'qa_test'],
  ['Bug', 'bug'],
  ['DONE', 'done'],
  ['Aguardando Segurança', 'sec_wait'],
  ['Análise de segurança', 'sec_test'],
  ['Aguardando QA', 'qa_wait'],
  ['Aguardando', 'qa_wait'],
  ['Em revisão', 'qa_test'],
  ['Concluído', 'done'],
  ['Pronto para QA', 'qa_wait'],
  ['Pronto', 'done'],
  ['Pronto para começar', null],
  ['Pronto p/deploy', null],
  ['Failed QA', 'qa_test'],
  ['Testing done', 'qa_test'],
  ['Waiting\nfor QA', 'qa_test'], // the words of one rule stand on one line
  ['ToDo', 'backlog'],
  ['To-do', null],
  ['WIP', 'dev'],
  ['Development', null],
  ['Review', null],
  ['', null],
])('the title "%s" means %s', (title, role) => {
  expect(inferColumnRole(title)).toBe(role);
});

test('a declared role wins over the title', () => {
  expect(columnRole({ title: 'Done', role: 'dev' })).toBe('dev');
  expect(columnRole({ title: 'Done', role: null })).toBe('done');
  expect(columnRole({ title: 'Concluído' })).toBe('done');
});
