/**
 * One timer for all that moves while the person only watches. Whatever changes out of step makes the page draw a frame
 * of its own: nine pulsing dots took 21 % of a core, and on the beat take 5 %. It runs only while something waits for it.
 * Seven beats a second still look alive, and take a quarter less than ten.
 */
const BEAT_MS = 150;

const waiting = new Set<() => void>();
let timer: ReturnType<typeof setTimeout> | undefined;

const beat = () => {
  timer = undefined;
  const due = [...waiting];
  waiting.clear();
  for (const act of due) act();
};

/** Calls it once, however often it is asked for until then. */
export const onNextBeat = (act: () => void): void => {
  waiting.add(act);
  timer ??= setTimeout(beat, BEAT_MS);
};

/** With the time at which each began. */
const endless = new Map<Animation, number>();

const advance = () => {
  // First all are asked, then all are set: each question after a change would have the styles worked out anew.
  for (const animation of endless.keys()) if (animation.playState === 'idle') endless.delete(animation);
  const now = performance.now();
  for (const [animation, start] of endless) animation.currentTime = now - start;
  if (endless.size > 0) onNextBeat(advance);
};

/** From now on every endless CSS animation of the page, also the terminal's cursor, moves on the beat. */
export const putAnimationsOnBeat = (): void => {
  const take = ({ target, pseudoElement }: AnimationEvent) => {
    for (const animation of (target as Element).getAnimations({ subtree: pseudoElement !== '' })) {
      if (endless.has(animation) || animation.effect?.getTiming().iterations !== Infinity) continue;
      endless.set(animation, performance.now() - Number(animation.currentTime));
      animation.pause();
      onNextBeat(advance);
    }
  };
  document.addEventListener('animationstart', take, { capture: true });
};
