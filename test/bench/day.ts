import { prepareDay } from '../support/fullDay.ts';
import { type Comparison, part } from './compare.ts';
import { press } from './echo.ts';
import { openShell } from './workbench.ts';

/** From a key press to its echo on screen while a whole day's work begins, against the same app just before. */
export const day = async (): Promise<Comparison> => {
  const day = await prepareDay();
  const app = await day.start();
  await day.setUp(app);
  await openShell(app);
  await app.click('shop');
  await app.click('.term');
  const alone = [...(await press(app)), ...(await press(app))];
  await day.begin(app);
  await app.click('.term');
  const busy: number[] = [];
  while (!day.isAtWork()) busy.push(...(await press(app)));
  await day.end();
  return { ours: part(busy, 0.95), bare: part(alone, 0.95) };
};
