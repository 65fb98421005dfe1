import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { refuse } from '../../fakeBridge/fakeBridge.ts';
import { createSampleBridge } from '../../fakeBridge/sampleBridge.ts';
import { emptyAppState, useApp } from '../../store/app.ts';
import { openInspected } from '../../store/workspaces.ts';
import { setLocale } from '../../texts.ts';
import { SubprojectPicker } from './SubprojectPicker.tsx';

beforeEach(() => {
  setLocale('en');
  useApp.setState(emptyAppState);
});
afterEach(cleanup);

test.each([
  ['field-notes', 'field-notes'],
  ['Open this folder anyway', '/home/ana/code'],
])('%s opens %s', async (name, workspaceId) => {
  createSampleBridge().install();
  render(<SubprojectPicker />);
  await act(() => openInspected('/home/ana/code'));
  fireEvent.keyDown(screen.getByRole('dialog'), { key: 'Escape' });
  fireEvent.click(screen.getByText(name));
  expect(screen.queryByRole('dialog')).toBeNull();
  await waitFor(() => expect(useApp.getState().activeWorkspaceId).toBe(workspaceId));
});

test('a project that cannot be opened brings the choice back, with the reason', async () => {
  createSampleBridge({}, { 'workspace:open': () => refuse('HANDLER_ERROR', 'It is gone.') }).install();
  render(<SubprojectPicker />);
  await act(() => openInspected('/home/ana/code'));
  fireEvent.click(screen.getByText('field-notes'));
  expect((await screen.findByRole('alert')).textContent).toBe('It is gone.');
  fireEvent.click(screen.getByRole('button', { name: 'Close' }));
  await act(() => openInspected('/home/ana/code'));
  expect(screen.queryByRole('alert')).toBeNull();
});
