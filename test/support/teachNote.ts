/** A person shows how a note is left for a customer of `webSite/customers.ts`, for the bot Ada to do the same for others. */
import { type App, until } from './window.ts';

export const openBots = async (app: App) => {
  await app.waitFor(`document.querySelector('.bar-group.usage') !== null`); // it moves the bar's buttons
  await app.click('Bots');
};

/** Makes the bot and the site's account, and records six steps. */
export const showNote = async (app: App, site: string) => {
  await app.evaluate(`(async () => {
    const { bot } = await evu.bots.create({ name: 'Ada', delegation: { canDelegate: true, otherPeers: 'always' } });
    const { account } = await evu.webSessions.createAccount({ label: 'Shop', site: '${site}' });
    await evu.webSessions.updateAccount(account.id, { status: 'active', actionsAllowed: true });
    await evu.webSessions.setGrant(bot.id, account.id, 'always');
  })()`);
  await openBots(app);
  await app.click('Teach');
  await app.sees('No skills yet');
  await app.click('Teach');
  await app.click('What are you teaching?');
  await app.type('Leave a note');
  await app.click('Start page (optional)');
  await app.type(`${site}/customers\n`);
  const page = await app.pageAt(site);
  const arrives = (title: string) =>
    until(title, () => page.evaluate(`document.readyState + document.title === 'complete${title}'`).catch(() => false));
  await arrives('Customers');
  await page.click('input[name=q]');
  await page.type('Maria Silva\n');
  await app.sees('3 steps');
  await arrives('Found');
  await page.click('Maria Silva');
  await arrives('Maria Silva');
  await page.click('textarea');
  await page.type('Phoned yesterday');
  await page.click('Save note');
  await app.sees('6 steps');
};

export const reviewNote = async (app: App) => {
  await app.click('Stop and generate skill');
  await app.sees('Review your skill');
};

/** Ada may run it without asking. */
export const saveNote = async (app: App, name: string) => {
  for (const step of [3, 6]) await app.click(`ol > li:nth-child(${step}) input[type=checkbox]`); // the two sends
  await app.click('Ada');
  await app.click('Save skill');
  await app.sees(`Skill “${name}” saved`);
};
