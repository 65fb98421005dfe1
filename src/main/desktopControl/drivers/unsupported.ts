import { type DesktopDriver, DesktopError } from '../contract.ts';

export const unsupportedDesktopDriver = (platform: string): DesktopDriver => {
  const none = { available: false, tool: null, hint: `no driver for ${platform}` };
  const refuse = async (): Promise<never> => {
    throw new DesktopError(
      'DESKTOP_UNSUPPORTED',
      `Desktop control is not supported on ${platform} (drivers exist for Linux, Windows and macOS). If the mission depends on it, tell the user via user_notify and continue with the browser_* tools.`,
    );
  };
  return {
    capabilities: async () => ({ platform, sessionType: 'unknown', input: none, screenshot: none, windows: none }),
    screenSize: refuse,
    moveMouse: refuse,
    click: refuse,
    type: refuse,
    press: refuse,
    scroll: refuse,
    screenshot: refuse,
    listWindows: refuse,
    activateWindow: refuse,
  };
};
