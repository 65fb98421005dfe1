/** No PowerShell can be had here: its script is only parsed. The C# is compiled and run. */
import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { Language, Parser } from 'web-tree-sitter';
import { standInPrograms } from '../../../../../test/peers/otherSystems/programs.ts';
import { lacks } from '../../../../../test/support/systemPackages.ts';
import { WindowsDesktopDriver } from './driver.ts';
import { toWindowsVk } from './keys.ts';

const pathOf = (name: string) => fileURLToPath(import.meta.resolve(name));
const windows = (scene?: object) => {
  const { env, events } = standInPrograms(scene);
  return { driver: new WindowsDesktopDriver(env), events };
};

test('every action runs the same sound script, and its arguments are only data', async () => {
  const { driver, events } = windows();
  await driver.click(-5, 20, 'middle', true);
  await driver.type('"50%" $(calc) {a}\r\n\tb');
  await driver.press('ctrl+A');
  await driver.scroll(-2, 3.5);
  const calls = events();
  expect(calls.map(({ args }) => args)).toMatchObject([
    { operation: 'click', x: -5, y: 20, down: 32, up: 64, repeat: 2 },
    { operation: 'type', keys: '"50{%}" ${(}calc{)} {{}a{}}{ENTER}{TAB}b' },
    { operation: 'press', mods: [17], key: 65 },
    { operation: 'scroll', dx: -240, dy: -360 },
  ]);
  const [line, ...others] = new Set(calls.map(({ argv }) => argv.join(' ')));
  expect(others).toEqual([]);
  expect(line.length).toBeLessThan(32_000); // Windows starts no longer one

  await Parser.init();
  const parser = new Parser().setLanguage(
    await Language.load(pathOf('tree-sitter-powershell/tree-sitter-powershell.wasm')),
  );
  const script = Buffer.from(calls[0].argv.at(-1), 'base64').toString('utf16le');
  expect(parser.parse(script)!.rootNode.hasError).toBe(false);
  expect(parser.parse(script.replace('} catch {', 'catch {'))!.rootNode.hasError).toBe(true);
});

test('keys have their codes, and unknown ones are refused', () => {
  expect(['super', 'alt+f24', '7'].map(toWindowsVk)).toEqual([
    { mods: [], key: 91 },
    { mods: [18], key: 135 },
    { mods: [], key: 55 },
  ]);
  expect(() => toWindowsVk('f25')).toThrow('"f25" is not a key');
  expect(() => toWindowsVk('hyper+a')).toThrow('"hyper" is not a valid modifier');
});

test.each([
  [{ stderr: '#< CLIXML\r\nWindows refused the input.\r\n<Objs Version="1.1">' }, 'failed: Windows refused the input.'],
  [{ stdout: '' }, 'did not confirm the action.'],
])('a click that ends with %o has failed', async (scene, message) => {
  await expect(windows(scene).driver.click(1, 1, 'left')).rejects.toMatchObject({
    message: `PowerShell click ${message}`,
  });
});

test('what is meant for a window that is no longer in front is not sent', async () => {
  const { driver, events } = windows({ stdout: 'OTHER_WINDOW' });
  const acts = [
    () => driver.type('a', '66'),
    () => driver.press('delete', null),
    () => driver.click(1, 1, 'left', false, '66'),
  ];
  for (const act of acts) {
    await expect(act()).rejects.toMatchObject({ code: 'OTHER_WINDOW' });
  }
  expect(events().map(({ args }) => args.into)).toEqual(['66', null, '66']);
});

test('a single window is a list of one', async () => {
  const { driver } = windows({ stdout: '{"id":66,"title":"Ação"}\r\n' });
  expect(await driver.listWindows()).toEqual([{ id: '66', title: 'Ação' }]);
});

test.skipIf(lacks('cSharp'))('the C# compiles as version 5, and sends each action in one call', () => {
  const { folder } = standInPrograms();
  const compile = (...args: string[]) =>
    execFileSync('mcs', ['-langversion:5', '-warnaserror', ...args], { cwd: folder });
  const source = join(import.meta.dirname, 'EvuU32.cs');
  compile('-target:library', '-out:real.dll', source);

  const withoutImports = readFileSync(source, 'utf8').replace(/.*DllImport.*/g, '');
  writeFileSync(join(folder, 'own.cs'), withoutImports.replace('static class', 'static partial class'));
  compile('-out:try.exe', 'own.cs', join(import.meta.dirname, '../../../../../test/peers/otherSystems/User32.cs'));
  expect(execFileSync('mono', ['try.exe'], { cwd: folder, encoding: 'utf8' }).trim().split('\n')).toEqual([
    '40: k17/0 k16/0 k36/1 k36/3 k16/2 k17/2',
    '40: m1/0',
    '40: m2/0 m4/0 m2/0 m4/0',
    '40: m2048/-360',
    '40: m1/0',
    expect.stringContaining('did not reach 5000,5 (it is at 799,5)'),
    'covered: False False True',
    expect.stringContaining('SendInput inserted 0 of 2 events'),
  ]);
});
