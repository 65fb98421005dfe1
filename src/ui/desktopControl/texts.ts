import { desktop as en } from '@halvek/shared/texts/en/bots/desktop';
import { desktop as pt } from '@halvek/shared/texts/pt/bots/desktop';
import type { DesktopStrip } from '@halvek/shared/ipc/pushes';
import { withTexts } from '../texts.ts';

export const { useText } = withTexts({ bots: { desktop: en } }, { bots: { desktop: pt } });

export const actionLine = (
  t: ReturnType<typeof useText>,
  { action, target, via }: Pick<DesktopStrip, 'action' | 'target' | 'via'>,
) => [t(`bots.desktop.action.${action}`), target, t(`bots.desktop.via.${via}`)].join(' · ');
