import {
  AppWindow,
  Bot,
  CircleCheck,
  FolderKanban,
  type LucideIcon,
  Mic,
  Sparkles,
  SquareKanban,
  Users,
} from 'lucide-react';
import type { IllustrationKind } from './IntroIllustration.tsx';

/** What the introduction shows; the texts stand under each slide's place. */
export const SLIDES: readonly { Icon: LucideIcon; picture: IllustrationKind }[] = [
  { Icon: Sparkles, picture: 'signal' },
  { Icon: FolderKanban, picture: 'workspace' },
  { Icon: Bot, picture: 'maestro' },
  { Icon: Users, picture: 'squad' },
  { Icon: AppWindow, picture: 'panes' },
  { Icon: SquareKanban, picture: 'board' },
  { Icon: Sparkles, picture: 'memory' },
  { Icon: Mic, picture: 'voice' },
  { Icon: CircleCheck, picture: 'journey' },
];
export type SlideIndex = 0 | 1 | 2 | 3 | 4 | 5 | 6 | 7 | 8;
