import { act, cleanup, fireEvent, render, renderHook, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { createFakeBridge } from '../fakeBridge/fakeBridge.ts';
import { sampleSnapshot } from '../fakeBridge/sample.ts';
import { useApp } from '../store/app.ts';
import { focusedPane } from '../store/selectors.ts';
import { barLevels } from './audioLevels.ts';
import { appendDictation, AttachmentChips, useAnyDictationActive, useAttachments, useVoiceDictation } from './index.ts';
import { maestroNear } from './VoiceBar.tsx';

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

test.each([
  ['fix it  ', ' and test ', ' ', 'fix it and test'],
  ['  ', ' hello ', '\n', 'hello'],
  ['kept  ', '   ', '\n', 'kept  '],
])('%j with %j after it', (existing, dictated, separator, text) => {
  expect(appendDictation(existing, dictated, separator)).toBe(text);
});

test('a spectrum becomes bars, also when it has fewer bins', () => {
  expect(barLevels(Uint8Array.of(255, 0, 255, 99), 3)).toEqual([1, 0, 1]);
  expect(barLevels(Uint8Array.of(255), 2)).toEqual([1, 1]);
  expect(barLevels(new Uint8Array(), 2)).toEqual([0, 0]);
  expect(barLevels(Uint8Array.of(1), 0)).toEqual([]);
});

test('dropped files are attached in order, without the one that is too big', async () => {
  const bridge = createFakeBridge({
    replies: { 'attachment:saveData': ({ name, data }) => ({ path: `/a/${name}`, name, size: data.length, mime: '' }) },
  });
  bridge.install();
  function Composer() {
    const { files, error, remove, onDrop } = useAttachments('mission-1', 'draft');
    return (
      <div data-testid="composer" onDrop={onDrop}>
        <AttachmentChips files={files} onRemove={remove} />
        {error}
      </div>
    );
  }
  render(<Composer />);
  const big = new File(['x'], 'film.mp4');
  Object.defineProperty(big, 'size', { value: 60 * 1024 * 1024 });
  const files = [new File(['one'], 'a.txt'), big, new File(['two'], '', { type: 'image/svg+xml' })];
  fireEvent.drop(screen.getByTestId('composer'), { dataTransfer: { files } });
  await waitFor(() => expect(screen.getAllByRole('button')).toHaveLength(2));
  expect(screen.getByText(/"film\.mp4" is over the 50 MB/)).toBeDefined();
  expect(bridge.inputs('attachment:saveData')).toEqual([
    { missionId: 'mission-1', name: 'a.txt', data: btoa('one') },
    { missionId: 'mission-1', name: expect.stringMatching(/^colado-\d+\.svg$/), data: btoa('two') },
  ]);
});

test('a recording becomes text; an abandoned one does not, and lets go of the microphone', async () => {
  const track = Object.assign(new EventTarget(), { stop: vi.fn<() => void>() });
  const devices = [{ kind: 'audioinput' }];
  vi.stubGlobal('navigator', {
    mediaDevices: { getUserMedia: async () => ({ getTracks: () => [track] }), enumerateDevices: async () => devices },
  });
  class Recorder {
    static isTypeSupported = (type: string) => type === 'audio/webm';
    state = 'inactive';
    mimeType = 'audio/webm';
    ondataavailable: ((event: { data: Blob }) => void) | null = null;
    onstop = () => {};
    start = () => (this.state = 'recording');
    stop = () => {
      this.state = 'inactive';
      this.ondataavailable?.({ data: new Blob(['sound']) });
      this.onstop();
    };
  }
  vi.stubGlobal('MediaRecorder', Recorder);
  let answer = Promise.withResolvers<{ text: string }>();
  const bridge = createFakeBridge({ replies: { 'voice:transcribe': () => answer.promise } });
  bridge.install();

  const open = () => renderHook(() => ({ ...useVoiceDictation('brief'), any: useAnyDictationActive() }));
  const { result, unmount } = open();
  await act(() => result.current.start());
  expect(result.current).toMatchObject({ state: 'recording', any: true });
  act(() => result.current.reset());
  expect(bridge.calls).toEqual([]);
  expect(track.stop).toHaveBeenCalledOnce();

  await act(() => result.current.start());
  act(() => void track.dispatchEvent(new Event('ended'))); // it was unplugged
  expect(result.current.state).toBe('transcribing');
  await waitFor(() =>
    expect(bridge.inputs('voice:transcribe')).toEqual([{ data: btoa('sound'), mimeType: 'audio/webm' }]),
  );
  act(() => result.current.reset());
  await act(async () => answer.resolve({ text: 'too late' }));
  expect(result.current).toMatchObject({ state: 'idle', transcript: '', any: false });

  answer = Promise.withResolvers();
  answer.resolve({ text: 'hello' });
  await act(() => result.current.start());
  act(() => result.current.stop());
  await waitFor(() => expect(result.current).toMatchObject({ state: 'ready', transcript: 'hello' }));

  answer = Promise.withResolvers();
  answer.promise.catch(() => {});
  await act(() => result.current.start());
  act(() => result.current.stop());
  await act(async () => answer.reject(Object.assign(new Error('429'), { code: 'voice/rate-limited' })));
  await waitFor(() => expect(result.current.state).toBe('error'));
  expect(result.current.error).toMatch(/^Too many voice requests/);

  // What was said is kept: for another try, also when the person has gone to look at the settings.
  answer = Promise.withResolvers();
  answer.promise.catch(() => {});
  answer.reject(new Error('[voice/disabled] Voice input is switched off in the settings.'));
  await act(() => result.current.retry());
  expect(result.current).toMatchObject({ state: 'error', isKept: true });
  unmount();
  answer = Promise.withResolvers();
  answer.resolve({ text: 'a long brief' });
  const { result: later } = open();
  await waitFor(() => expect(later.current).toMatchObject({ state: 'ready', transcript: 'a long brief' }));
  expect(new Set(bridge.inputs('voice:transcribe').map((input) => JSON.stringify(input))).size).toBe(1);
});

test('what is dictated to the maestro stays in the project on the screen', () => {
  useApp.getState().hydrate(sampleSnapshot);
  const { activeWorkspaceId, panes } = useApp.getState();
  const pane = panes.find(({ engine }) => engine === 'maestro')!;
  expect(pane.workspaceId).toBe(activeWorkspaceId);
  expect(maestroNear(undefined)).toBe(pane);
  useApp.setState({ activeWorkspaceId: 'another', focusedPaneId: pane.id });
  expect([maestroNear(undefined), focusedPane(useApp.getState())]).toEqual([undefined, undefined]);
});
