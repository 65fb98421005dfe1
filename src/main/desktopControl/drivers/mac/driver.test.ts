import { expect, test } from 'vitest';
import { standInPrograms } from '../../../../../test/peers/otherSystems/programs.ts';
import { MacDesktopDriver } from './driver.ts';

const mac = (scene?: object) => {
  const { env, events } = standInPrograms(scene);
  return { driver: new MacDesktopDriver(env), events };
};

test('the script posts the events of each action, and a text stays data', async () => {
  const { driver, events } = mac();
  const text = `"a" 'b' $(touch x) \`c\`\n'); run(['click'])`;
  await driver.click(10, 20, 'right', true);
  await driver.scroll(2.7, 3);
  await driver.type(text);
  await driver.press('ctrl + Shift+T');
  await driver.press('enter');
  await expect(driver.click(5000, 20, 'left')).rejects.toThrow('did not reach 5000,20, so nothing was clicked');
  expect(events()).toEqual([
    ['mouse', 5, 0],
    ...[1, 2].flatMap((count) => [3, 4].map((type) => ['mouse', type, 1, { 1: count }])),
    ['wheel', 1, 2, -3, -2, 0],
    ['keystroke', text],
    ['keystroke', 't', { using: ['control down', 'shift down'] }],
    ['keyCode', 36],
    ['mouse', 5, 0],
  ]);
  expect(await driver.screenSize()).toEqual({ width: 1440, height: 900 });
});

test.each(['cmd', 'f13', 'hyper+a', 'constructor', '+'])('the key %s is refused', async (combo) => {
  await expect(mac().driver.press(combo)).rejects.toMatchObject({ code: 'BAD_KEY' });
});

test('without the permissions nothing is done, and each prompt is raised once', async () => {
  const { driver, events } = mac({ refused: true });
  for (const _ of ['first', 'again']) {
    await expect(driver.click(1, 1, 'left')).rejects.toMatchObject({ code: 'DESKTOP_PERMISSION' });
    await expect(driver.screenshot('shot.png')).rejects.toMatchObject({ code: 'DESKTOP_PERMISSION' });
  }
  await expect(driver.type('a')).rejects.toThrow(
    /^osascript type failed: execution error.*\(-1719\)\. Grant Halvek Evu/,
  );
  expect(events()).toEqual([
    ['prompt', 'input'],
    ['prompt', 'screen'],
  ]);
});

test('what is meant for a program that is no longer in front is not sent', async () => {
  const { driver, events } = mac({ processes: [{ name: 'Notes', unixId: 7, visible: true, frontmost: true }] });
  await driver.press('enter', '7:2');
  const acts = [
    () => driver.type('a', '812:0'),
    () => driver.press('delete', null),
    () => driver.click(1, 1, 'left', false, '812:0'),
  ];
  for (const act of acts) {
    await expect(act()).rejects.toMatchObject({ code: 'OTHER_WINDOW' });
  }
  expect(events()).toEqual([['keyCode', 36]]);
});

test('windows and controls are read, and a window is raised', async () => {
  const box = { position: [5, 6], size: [70, 20] };
  const unreadable = { children: [{ role: 'AXButton', name: null, description: 'OK', enabled: false, ...box }] };
  const secret = { role: 'AXTextField', subrole: 'AXSecureTextField', name: 'PIN', ...box };
  const many = Array.from({ length: 45 }, (_, index) => ({ name: `tab ${index}` }));
  const { driver, events } = mac({
    processes: [
      {
        name: 'Notes',
        unixId: 7,
        visible: true,
        frontmost: true,
        children: [{ name: 'List', children: [unreadable, secret] }],
      },
      { name: 'Safari', unixId: 812, visible: true, children: many },
    ],
  });
  expect(await driver.listWindows()).toHaveLength(46);
  expect(await driver.activeWindow()).toEqual({ id: '7:0', title: 'Notes — List' });
  expect(await driver.listElements()).toMatchObject({
    elements: [
      { role: 'button', name: 'OK', x: 5, h: 20, enabled: false, credential: false },
      { role: 'textfield', enabled: true, credential: true },
    ],
  });
  expect(await driver.listElements('812:0')).toEqual({ elements: [], isCut: false });

  await driver.activateWindow('812:44');
  await expect(driver.activateWindow('812:45')).rejects.toMatchObject({ code: 'NO_WINDOW' });
  expect(events()).toEqual([['AXRaise', 'tab 44']]);
});
