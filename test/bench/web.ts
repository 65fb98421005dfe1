import { withHiddenView } from '../../src/main/browser/profiles.ts';
import { EmbeddedWebBrowser } from '../../src/main/web/browser/embedded.ts';
import { scanScript, WEB_ELEMENTS_WORLD } from '../../src/main/web/browser/scripts.ts';
import { defaultWebSessionGuards } from '@halvek/shared/domain/web/guards';
import { startBrowser } from '../web/startBrowser.ts';
import { compare, type Comparison, timed } from './compare.ts';

const BARE_SCAN = `[...document.querySelectorAll('a,button')].map((control, at) =>
  [getComputedStyle(control).display, control.getBoundingClientRect().width, at < 600 && control.textContent]).slice(0, 600)`;

export const web = async (): Promise<Record<string, Comparison>> => {
  const { site, window, close } = await startBrowser();
  const pageWith = async (controls: number) => {
    site.pages[`/${controls}`] = '<p><a href="/">A link</a> <button>A button</button></p>'.repeat(controls / 2);
    site.pages[`/${controls}`] += '<h2 style="cursor: pointer">Details</h2>';
    const view = await window.addView({ profile: 'bench' });
    await view.load(`${site.origin}/${controls}`);
    return (script: string) => () => timed(() => view.run(script, WEB_ELEMENTS_WORLD));
  };
  const guards = { ...defaultWebSessionGuards(), probeSettleMs: 1 };
  const browser = new EmbeddedWebBrowser(
    { web: { webSessionGuards: () => guards } } as never,
    { getWindow: () => window } as never,
  );
  const url = `${site.origin}/login`;
  const bareRead = () =>
    withHiddenView(window, 'a', (view) => view.load(url).then(() => view.run('document.body.innerText')));
  try {
    const [large, small] = [await pageWith(20_000), await pageWith(2000)];
    return {
      scan: await compare(large(scanScript()), large(BARE_SCAN)),
      growth: await compare(large(scanScript()), small(scanScript())),
      read: await compare(
        () => timed(() => browser.read('a', url)),
        () => timed(bareRead),
      ),
    };
  } finally {
    await close();
  }
};
