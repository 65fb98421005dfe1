import { useEffect, useId, useRef } from 'react';
import { barLevels } from './audioLevels.ts';

export type OrbState = 'idle' | 'listening' | 'speaking';

const TICK_COUNT = 28;
const INNER_R = 34;
const MAX_EXTRA = 8;
const RING_BASE_WIDTH = 1.4;
const RING_MAX_EXTRA = 2.2;
const CORE_BASE_R = 14;
const CORE_MAX_EXTRA = 4;
const AT_REST: readonly number[] = Array.from({ length: TICK_COUNT }, () => 0);
const PARTICLES = [
  { radius: 44, period: 14, offset: 0 },
  { radius: 40, period: -19, offset: 4 },
  { radius: 37, period: 11, offset: 2 },
  { radius: 46, period: -23, offset: 8 },
];

const isCardinal = (tick: number) => tick % 7 === 0;

/** Seconds for a turn; below zero against the clock. */
const turning = (period: number, offset = 0) => ({
  className: 'orb-turn',
  style: {
    animationDuration: `${Math.abs(period)}s`,
    animationDirection: period < 0 ? 'reverse' : 'normal',
    rotate: `${offset / period}turn`,
  },
});

/** Straight into the shapes: a new drawing for each frame would be too much. */
const showLevels = (orb: SVGSVGElement, levels: readonly number[]) => {
  orb.querySelectorAll('line').forEach((tick, index) => {
    tick.setAttribute('y2', String(50 - INNER_R - levels[index]! * MAX_EXTRA));
    tick.setAttribute('opacity', String((isCardinal(index) ? 0.55 : 0.32) + levels[index]! * 0.6));
  });
  const average = levels.reduce((sum, level) => sum + level) / TICK_COUNT;
  orb.querySelector('.orb-core')!.setAttribute('r', String(CORE_BASE_R + average * CORE_MAX_EXTRA));
  orb.querySelector('.orb-ring')!.setAttribute('stroke-width', String(RING_BASE_WIDTH + average * RING_MAX_EXTRA));
};

export function VoiceOrb({ state, analyser, size }: { state: OrbState; analyser: AnalyserNode | null; size: number }) {
  const id = useId();
  const svg = useRef<SVGSVGElement>(null);
  useEffect(() => {
    const orb = svg.current!;
    if (!analyser) return showLevels(orb, AT_REST);
    const spectrum = new Uint8Array(analyser.frequencyBinCount);
    let frame = 0;
    const draw = () => {
      analyser.getByteFrequencyData(spectrum);
      showLevels(orb, barLevels(spectrum, TICK_COUNT));
      frame = requestAnimationFrame(draw);
    };
    draw();
    return () => cancelAnimationFrame(frame);
  }, [analyser]);

  return (
    <svg ref={svg} className={`orb is-${state}`} width={size} height={size} viewBox="0 0 100 100" aria-hidden>
      <radialGradient id={id}>
        <stop offset="0" />
        <stop offset="1" />
      </radialGradient>
      <g fill="none" stroke="currentColor" strokeLinecap="round" strokeWidth={0.6}>
        <circle cx={50} cy={50} r={47} strokeDasharray="1 4" {...turning(20)} />
        <circle cx={50} cy={50} r={42.5} strokeDasharray="0.5 3" {...turning(-26)} />
        {AT_REST.map((_, tick) => (
          <line
            key={tick}
            x1={50}
            x2={50}
            y1={50 - INNER_R}
            strokeWidth={isCardinal(tick) ? 1.1 : 0.7}
            transform={`rotate(${(tick * 360) / TICK_COUNT} 50 50)`}
          />
        ))}
        <circle className="orb-ring" cx={50} cy={50} r={28} />
      </g>
      <circle className="orb-core" cx={50} cy={50} fill={`url(#${id})`} />
      {PARTICLES.map(({ radius, period, offset }) => (
        <circle key={radius} cx={50} cy={50 - radius} r={0.9} fill="currentColor" {...turning(period, offset)} />
      ))}
    </svg>
  );
}
