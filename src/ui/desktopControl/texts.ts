import { desktop as en } from '@halvek/shared/texts/en/bots/desktop';
import { desktop as pt } from '@halvek/shared/texts/pt/bots/desktop';
import type { DesktopStrip } from '@halvek/shared/ipc/pushes';
import { withTexts } from '../texts.ts';

export const { useText } = withTexts({ bots: { desktop: en } }, { bots: { desktop: pt } });

export const actionLine = (
  t: ReturnType<typeof useText>,
  { action, target, via, ok, waits }: Pick<DesktopStrip, 'action' | 'target' | 'via' | 'ok' | 'waits'>,
) =>
  waits
    ? t('bots.desktop.waits')
    : [
        t(ok === null ? `bots.desktop.underWay.${action}` : `bots.desktop.action.${action}`),
        target,
        t(`bots.desktop.via.${via}`),
        ...(ok === false ? [t('bots.desktop.notCompleted')] : []),
      ].join(' · ');
