import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import type { ReactElement } from 'react';
import { afterEach, expect, test } from 'vitest';
import { aPlugin, aSkill, aStatus, aView, extensionReplies } from '../fakeBridge/extensions.ts';
import { createFakeBridge, refuse, type Replies } from '../fakeBridge/fakeBridge.ts';
import { sampleCatalog } from '../fakeBridge/sample.ts';
import { usePluginViews } from '../frame/index.ts';
import { Marketplace } from '../marketplace/Marketplace.tsx';
import { PluginsScreen } from '../plugins/PluginsScreen.tsx';
import { PluginViewScreen } from '../pluginView/PluginViewScreen.tsx';
import { SkillsScreen } from '../skills/SkillsScreen.tsx';
import { emptyAppState, useApp } from '../store/app.ts';

afterEach(() => {
  cleanup();
  useApp.setState(emptyAppState);
});

const open = (shown: ReactElement, replies: Replies = {}) => {
  const bridge = createFakeBridge({ replies: { ...extensionReplies(), ...replies } });
  bridge.install();
  render(shown);
  return bridge;
};
const enter = (field: HTMLElement, value: string) => {
  fireEvent.change(field, { target: { value } });
  fireEvent.submit(field.closest('form')!);
};
const rowOf = async (name: string) => {
  fireEvent.click(await screen.findByText('Installed · 6'));
  return within(screen.getByLabelText(name));
};

test('an install of skills says what came of it; a refused link stays in its field', async () => {
  const { inputs } = open(<SkillsScreen />, {
    'skill:installLink': ({ link, replace }) =>
      link === 'ana/kit'
        ? {
            installed: [aSkill('A'), aSkill('B')],
            replaced: replace ? ['A', 'B'] : ['B'],
            left: replace ? [] : [aSkill('Mine')],
            skipped: ['c: no'],
          }
        : refuse('HANDLER_ERROR', 'nenhum SKILL.md encontrado na fonte'),
  });
  const field = screen.getByLabelText<HTMLInputElement>('Install a skill');
  enter(field, '  ');
  enter(field, 'ana/empty');
  await screen.findByText('no SKILL.md found in the source');
  expect(field.value).toBe('ana/empty');
  enter(field, ' ana/kit ');
  await screen.findByText('1 installed: A · 1 replaced: B · 1 skipped');
  expect([field.value, inputs('skill:installLink').length, inputs('skill:list').length]).toEqual(['', 2, 2]);
  screen.getByText(/you have other skills with these names: Mine/);
  fireEvent.click(screen.getByText('Replace mine'));
  await screen.findByText('2 replaced: A, B · 1 skipped');
  expect(inputs('skill:installLink').at(-1)).toEqual({ link: 'ana/kit', replace: ['Mine'] });
  expect(screen.queryByText('Replace mine')).toBeNull();
});

test.each([
  [<SkillsScreen key="skills" />, 'skill:list'],
  [<PluginsScreen key="plugins" />, 'plugins:list'],
])('a list that cannot be read says why', async (shown, channel) => {
  open(shown, { [channel]: () => refuse('HANDLER_ERROR', 'EACCES: permission denied') });
  expect((await screen.findByRole('alert')).textContent).toBe('EACCES: permission denied');
  expect(screen.queryByText('No skills installed yet.')).toBeNull();
});

test('a skill is read and removed', async () => {
  open(<SkillsScreen />);
  fireEvent.click((await screen.findAllByText('View'))[1]!);
  const dialog = await screen.findByRole('dialog');
  expect(dialog.textContent).toContain('name: pdf');
  await waitFor(() => expect(document.activeElement).toBe(dialog)); // from then on it hears keys
  fireEvent.keyDown(dialog, { key: 'Escape' });
  fireEvent.click(screen.getAllByLabelText('Remove')[1]!);
  fireEvent.click(screen.getByLabelText('Confirm removal'));
  await screen.findByText('Installed · 1');
  expect(screen.queryByRole('dialog')).toBeNull();
});

test("a plug-in's form saves every field, and its status follows the pushes", async () => {
  const { inputs, push } = open(<PluginsScreen />);
  const row = await rowOf('newcomer');
  row.getByText('settings missing · missing: apiKey');
  row.getByText('3 settings · 1 integration · 1 view');
  fireEvent.click(row.getByText('Settings'));
  fireEvent.click(row.getByLabelText('Quiet'));
  const key = row.getByLabelText<HTMLInputElement>(/API key/);
  expect(key.type).toBe('password');
  enter(key, 's3cret');
  await row.findByText('Saved');
  expect(inputs('plugins:setSettings')).toEqual([
    { pluginId: 'newcomer', settings: { apiKey: 's3cret', team: 'core', quiet: 'true' } },
  ]);
  act(() => push('plugins:integrationStatus', aStatus('newcomer', 'error')));
  row.getByText('exited unexpectedly (code 1)');
  act(() => push('plugins:integrationStatus', { ...aStatus('newcomer', 'error'), state: 'running' }));
  row.getByText('running');
  expect(row.queryByText('exited unexpectedly (code 1)')).toBeNull();
  fireEvent.change(key, { target: { value: 'unsaved' } });
  expect(row.queryByText('Saved')).toBeNull();

  act(() => push('state:patch', { plugins: [aPlugin('newcomer'), aPlugin('from-outside')] }));
  screen.getByText('Installed · 7');
  expect(key.value).toBe('unsaved');
});

test('what a plug-in refuses is told beside its cause, without the code', async () => {
  const no = (message: string) => () => refuse('PLUGIN_NOT_FOUND', message);
  open(<PluginsScreen />, {
    'plugins:integrationRestart': no('no restart'),
    'plugins:remove': no('no removal'),
    'plugins:import': no('pasta não encontrada: /x'),
  });
  const row = await rowOf('crasher');
  fireEvent.click(row.getByText('Restart'));
  await row.findByText('no restart');
  fireEvent.click(row.getByLabelText('Remove'));
  fireEvent.click(row.getByLabelText('Confirm removal'));
  await screen.findByText('no removal');
  enter(screen.getByLabelText('Path to the plugin folder'), '/x');
  await screen.findByText('folder not found: /x');
  fireEvent.click(row.getByText('Disable'));
  await row.findByText('Enable');
  expect(row.queryByText('Open Cards')).toBeNull();
});

test('a plug-in from elsewhere gets the keys of another once the person has seen both', async () => {
  const asked = 'Já existe um plugin com este id: /a.zip (A 1.0.0)\nO novo: /b.zip (A 1.1.0)';
  const { inputs } = open(<PluginsScreen />, {
    'plugins:import': ({ origin, confirmed }) =>
      confirmed === asked ? { plugin: { ...aPlugin('a'), origin } } : refuse('PLUGIN_ID_TAKEN', asked),
  });
  await rowOf('crasher');
  enter(screen.getByLabelText('Path to the plugin folder'), '/b');
  const dialog = within(await screen.findByRole('dialog'));
  dialog.getByText('A plugin with this id is installed: /a.zip (A 1.0.0) The new one: /b.zip (A 1.1.0)');
  expect(inputs('plugins:import')).toHaveLength(1);
  fireEvent.click(dialog.getByText('This is the same plug-in'));
  await screen.findByText(/^Imported /);
  expect(screen.queryByRole('dialog')).toBeNull();
});

test('the marketplace calls installed only what there is', () => {
  useApp.setState({ catalog: sampleCatalog });
  open(<Marketplace />);
  fireEvent.click(screen.getByText('Skills'));
  const tile = (name: string) => screen.getByText(name).closest('li')!.textContent;
  expect(tile('Small commits')).toContain('Installed');
  expect(tile('Contrast')).not.toContain('Installed');
});

test('a view says why it cannot open, and opens by itself once it can', async () => {
  let view = aView('mirror', 'missing_settings');
  useApp.getState().openPluginView('mirror', 'main');
  const { inputs } = open(<PluginViewScreen />, { 'plugins:view:open': () => view });
  await screen.findByText(/Fill in the required settings/);
  expect(inputs('plugins:view:bounds')).toEqual([]);
  view = aView('mirror', null);
  act(() => usePluginViews.getState().apply(view));
  await waitFor(() => expect(inputs('plugins:view:bounds')).toMatchObject([{ pluginId: 'mirror', visible: true }]));
  expect(inputs('plugins:view:open')).toHaveLength(2);
});
