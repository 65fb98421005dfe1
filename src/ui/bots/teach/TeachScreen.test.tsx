import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { refuse, type Replies } from '../../fakeBridge/fakeBridge.ts';
import { sampleBots } from '../../fakeBridge/sampleBots.ts';
import { createSampleBridge } from '../../fakeBridge/sampleBridge.ts';
import { anAccount } from '../../fakeBridge/webSessions.ts';
import { emptyAppState, useApp } from '../../store/app.ts';
import { forgetDraftsOf } from '../../store/drafts.ts';
import { TeachScreen } from './TeachScreen.tsx';

afterEach(() => {
  cleanup();
  forgetDraftsOf('new');
});

const show = (replies: Replies = {}) => {
  const bridge = createSampleBridge(sampleBots, replies);
  bridge.install();
  const webAccounts = [anAccount('Forum'), anAccount('Old', { status: 'revoked' })];
  useApp.setState({ ...emptyAppState, ...sampleBots, webAccounts });
  render(<TeachScreen onClose={() => {}} />);
  return bridge;
};
const press = async (name: string) => fireEvent.click((await screen.findAllByRole('button', { name })).at(-1)!);
const fill = (label: string, value: string) => fireEvent.change(screen.getByLabelText(label), { target: { value } });
const tick = (label: string) => fireEvent.click(screen.getByLabelText(label));
const record = async (task: string) => {
  await press('Teach');
  fill('What are you teaching?', task);
  await press('Start recording');
  await press('Stop and generate skill');
};

test('a recording is reviewed, and saved with what the person allowed and fixed', async () => {
  const { inputs } = show();
  await record('Answer');
  await screen.findByText('Review your skill');
  expect(inputs('bots:teachStart')).toEqual([{ description: 'Answer', accountId: 'forum' }]);
  expect(screen.getByText('«<b>Share</b>»')).toBeTruthy();
  expect(screen.getByText('asks first: confirm')).toBeTruthy();
  tick('The bot may do this step on its own');
  expect(screen.queryByText(/asks first|you send or confirm/)).toBeNull();
  tick('Keep this text fixed'); // the only one: a password has none
  await press('Save skill');
  await screen.findByText('Write the text to keep, or turn it off.');
  expect(screen.getByText('no step uses it')).toBeTruthy();
  fill('Fixed text for step 3', 'Welcome');
  fill('Instruction for step 5', 'x'.repeat(201));
  await press('Remove step 5');
  tick('Iris');
  await press('Save skill');
  await screen.findByText(/Skill “Answer a thread” saved/);
  expect(inputs('bots:teachSave')).toMatchObject([
    {
      botIds: ['iris'],
      draft: { steps: [{}, {}, { fixedText: 'Welcome' }, {}, { removed: true }, {}, { confirmAllowed: true }, {}] },
    },
  ]);
});

test('after a skill is saved, the words say what is left to do, also once some of it is done', async () => {
  show();
  await record('Answer');
  await press('Save skill');
  await screen.findByText(/saved\. Before .* turn on “Let bots act here” .* No bot may use it yet/);
  await press('Answer a thread');
  await screen.findByLabelText('Name');
  tick('Atlas');
  tick('Iris');
  await press('Save changes');
  await screen.findByText('Saved');
  await press('Back to taught skills');
  expect(await screen.findByText(/ask Atlas or Iris for the task/)).toBeTruthy();
});

test('a removed parameter asks for the text that takes its place, unless no step is left that needs it', async () => {
  const { inputs } = show();
  await record('Answer');
  await press('Remove');
  await press('Save skill');
  await screen.findByText('Write the text, or restore the parameter.');
  await press('Remove step 3');
  await screen.findByText('Deleted. No step needs it.');
  await press('Restore step 3');
  fill('Text that the skill always uses instead', 'Welcome');
  await press('Restore');
  expect(screen.getByLabelText<HTMLInputElement>('Usual value').value).toBe('Welcome');
  await press('Remove');
  await press('Save skill');
  await screen.findByText(/Skill “Answer a thread” saved/);
  expect(inputs('bots:teachSave')).toMatchObject([{ draft: { params: [], steps: { 2: { fixedText: 'Welcome' } } } }]);
});

test('after a failure, the next try begins with the same task, and stays on its site', async () => {
  const { inputs } = show();
  await record('fail');
  await press('Record again');
  await screen.findByDisplayValue('fail');
  await press('Close');
  await press('Teach');
  await screen.findByDisplayValue('fail');
  expect(inputs('bots:teachDiscard')).toHaveLength(1);
  fill('Start page (optional)', 'https://forum.example:8443/');
  await press('Start recording');
  await screen.findByText("The start page must be on the account's own site.");
  expect(inputs('bots:teachStart')).toHaveLength(1);
});

test('a change of a saved skill is sent once, also when its bots are refused at first', async () => {
  const { inputs } = show({ 'bots:taughtSkillSetBots': () => refuse('bots/teach-invalid', 'Not so.') });
  await press('Close old threads');
  await screen.findByLabelText('Name');
  fill('Name', 'Tidy up');
  tick('Atlas');
  await press('Save changes');
  await screen.findByText('Not so.');
  await press('Save changes');
  await expect.poll(() => inputs('bots:taughtSkillSetBots')).toHaveLength(2);
  expect(inputs('bots:taughtSkillUpdate')).toHaveLength(1);
});

test('what was changed in a review or a saved skill waits while another screen shows', async () => {
  const { inputs } = show();
  const lookElsewhere = () => {
    cleanup();
    render(<TeachScreen onClose={() => {}} />);
  };
  await record('Answer');
  await screen.findByText('Review your skill');
  fill('Name', 'Answer politely');
  tick('Iris');
  lookElsewhere();
  await screen.findByDisplayValue('Answer politely');
  await press('Save skill');
  await screen.findByText(/Skill “Answer politely” saved/);
  expect(inputs('bots:teachSave')).toMatchObject([{ botIds: ['iris'], draft: { name: 'Answer politely' } }]);

  await press('Close old threads');
  await screen.findByLabelText('Name');
  tick('Atlas');
  fill('Name', 'Tidy up');
  lookElsewhere();
  await press('Close old threads');
  await screen.findByDisplayValue('Tidy up');
  await press('Save changes');
  await expect.poll(() => inputs('bots:taughtSkillSetBots')).toHaveLength(1);
  await expect.poll(() => inputs('bots:taughtSkillUpdate')).toMatchObject([{ patch: { name: 'Tidy up' } }]);
});

test('a skill that was renamed in the list keeps its new name when what waited in its form is saved', async () => {
  const { inputs } = show();
  await press('Close old threads');
  await screen.findByLabelText('Name');
  fill('When to use', 'On Mondays');
  await press('Back to taught skills');
  await press('Rename');
  fill('Name', 'Tidy up');
  await press('Rename');
  await press('Tidy up');
  await screen.findByDisplayValue('On Mondays');
  await press('Save changes');
  const patches = () => inputs('bots:taughtSkillUpdate').map(({ patch }) => patch);
  await expect.poll(patches).toMatchObject([{ name: 'Tidy up' }, { name: 'Tidy up', whenToUse: 'On Mondays' }]);
});
