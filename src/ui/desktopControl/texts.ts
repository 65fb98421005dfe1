import type { DesktopStrip } from '@halvek/shared/ipc/pushes';
import type { Lookup } from '../bots/texts.ts';

export { useText } from '../bots/texts.ts';

export const actionLine = (t: Lookup, { action, target, via }: Pick<DesktopStrip, 'action' | 'target' | 'via'>) =>
  [t(`bots.desktop.action.${action}`), target, t(`bots.desktop.via.${via}`)].join(' · ');
