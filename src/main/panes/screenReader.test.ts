import { expect, test } from 'vitest';
import { ScreenReader } from './screenReader.ts';

test('each line is told once, when it is whole: no spinner, no half sentence, nothing from before', () => {
  const reader = new ScreenReader('Welcome\n\n❯');
  const looks = [
    ['Welcome\n● Here\n✻ 1 s\n❯', ''],
    ['Welcome\n● Here is the plan:\n✽ 2 s\n❯', ''],
    ['Welcome\n● Here is the plan:\n}\n✶ 3 s\n❯', '● Here is the plan:\n'],
    ['● Here is the plan:\n}\n}\n✻ 4 s\n❯', '}\n'], // it has scrolled
    ['● Here is the plan:\n}\n}\n❯', '}\n'],
    ['● Here is the plan:\n}\n}\n❯', ''],
  ] as const;
  expect(looks.map(([screen]) => reader.read(screen))).toEqual(looks.map(([, told]) => told));
  expect(reader.isMoving).toBe(false);
});
