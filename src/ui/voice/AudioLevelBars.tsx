import { type CSSProperties, useEffect, useRef } from 'react';
import { barLevels } from './audioLevels.ts';

interface AudioLevelBarsProps {
  analyser: AnalyserNode | null;
  bars?: number;
  style?: CSSProperties;
  barStyle?: CSSProperties;
}

/** The microphone's level, as moving bars. They are moved directly: a new drawing for each frame would be too much. */
export function AudioLevelBars({ analyser, bars = 22, style, barStyle }: AudioLevelBarsProps) {
  const row = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!analyser) return;
    const spectrum = new Uint8Array(analyser.frequencyBinCount);
    let frame = 0;
    const draw = () => {
      analyser.getByteFrequencyData(spectrum);
      const elements = row.current?.children ?? [];
      barLevels(spectrum, bars).forEach((level, index) => {
        (elements[index] as HTMLElement | undefined)?.style.setProperty(
          'height',
          `${Math.round((0.15 + level * 0.85) * 100)}%`,
        );
      });
      frame = requestAnimationFrame(draw);
    };
    draw();
    return () => cancelAnimationFrame(frame);
  }, [analyser, bars]);
  if (!analyser) return null;
  return (
    <div ref={row} className="flex h-4 items-center gap-0.5" style={style} aria-hidden>
      {Array.from({ length: bars }, (_, bar) => (
        <i key={bar} className="w-0.5 rounded-4 bg-accent" style={{ height: '15%', ...barStyle }} />
      ))}
    </div>
  );
}
