import type { FitnessScore } from '@halvek/shared/domain/evolution/execution';
import { ShieldAlert } from 'lucide-react';
import { useText } from '../texts.ts';
import { formatScore, scoreDelta, signed, SUB_SCORES } from '../vocabulary/format.ts';
import { ScoreDeltaView } from './Delta.tsx';
import { Bar, FitnessBar } from './FitnessBar.tsx';

/** Name, bar, score and change. */
export const SCORE_LINE = 'grid grid-cols-[88px_1fr_28px_52px] items-center gap-2';

interface SubScoresProps {
  scores: FitnessScore | undefined;
  prev?: FitnessScore | undefined;
}

/** Only a drop of security is marked. */
const useSubScores = ({ scores, prev }: SubScoresProps) => {
  const t = useText();
  return SUB_SCORES.map((key) => {
    const [before, value] = [prev?.[key], scores?.[key]];
    const { delta, direction } = scoreDelta(before, value);
    const dropped = key === 'security' && direction === 'regression';
    return { key, before, value, delta, dropped, name: t(`evolution.sub.${key}`), score: formatScore(value) };
  });
};

export function SubScoreRow(props: SubScoresProps) {
  const t = useText();
  return (
    <div className="flex flex-none items-end gap-1.5">
      {useSubScores(props).map(({ key, value, delta, dropped, name, score }) => (
        <div
          key={key}
          className="relative w-9"
          title={`${name}: ${score}${delta === null ? '' : ` (${signed(delta)})`}`}
        >
          <span className={`flex items-center gap-0.5 text-10 ${dropped ? 'error' : 'dim'}`} aria-hidden>
            {dropped && <ShieldAlert className="icon size-2.5" />}
            {t(`evolution.subAbbr.${key}`)}
          </span>
          <Bar share={(value ?? 0) / 100} tone={dropped ? 'error' : 'accent'} className="w-full" />
          <span className="hidden-text">{`${name} ${score}`}</span>
        </div>
      ))}
    </div>
  );
}

export function SubScoreStack(props: SubScoresProps) {
  return (
    <div className="grid gap-1.5">
      {useSubScores(props).map(({ key, before, value, dropped, name, score }) => (
        <div key={key} className={SCORE_LINE}>
          <span className={`flex items-center gap-1 ${dropped ? 'error' : ''}`} title={name}>
            {dropped && <ShieldAlert className="icon icon-12" />}
            <span className="cut">{name}</span>
          </span>
          <FitnessBar value={value} prev={before} label={`${name} ${score}`} />
          <span className={`num text-right ${dropped ? 'error' : 'ink'}`}>{score}</span>
          {props.prev && <ScoreDeltaView before={before} after={value} />}
        </div>
      ))}
    </div>
  );
}
