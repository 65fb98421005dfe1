/** Measures a path of the app in turn with the bare part beneath it, since the machine may have other work, too. */

export interface Comparison {
  ours: number;
  bare: number;
  /** The two halves of the rounds came to different ratios: the machine had too much other work. */
  unsteady?: boolean;
  /** Printed beside it. */
  note?: string;
}
type Measure = () => Promise<number> | number;

/** In milliseconds. */
export const timed = async (work: () => unknown): Promise<number> => {
  const start = performance.now();
  await work();
  return performance.now() - start;
};

export const part = (values: number[], share: number): number =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length * share)]!;
export const median = (values: number[]): number => part(values, 0.5);

const mediansOf = (rounds: Comparison[]): Comparison => ({
  ours: median(rounds.map(({ ours }) => ours)),
  bare: median(rounds.map(({ bare }) => bare)),
});
const ratioOf = ({ ours, bare }: Comparison) => ours / bare;

/** Every other round is a run of its own: both have to come to the same ratio, within a tenth. */
const agree = (rounds: Comparison[]): boolean => {
  const [first, second] = [0, 1].map((rest) => ratioOf(mediansOf(rounds.filter((_, index) => index % 2 === rest))));
  return Math.abs(first! / second! - 1) < 0.1;
};

export const compare = async (ours: Measure, bare: Measure, atLeast = 6, atMost = 16): Promise<Comparison> => {
  await ours(); // the first time of all is another matter
  await bare();
  const rounds: Comparison[] = [];
  while (rounds.length < atLeast || (rounds.length < atMost && !agree(rounds))) {
    rounds.push({ ours: await ours(), bare: await bare() });
  }
  return { ...mediansOf(rounds), unsteady: !agree(rounds) };
};

/** For what takes less than a few milliseconds. */
export const compareCalls = async (ours: () => unknown, bare: () => unknown, rounds = 2000): Promise<Comparison> => {
  const times: Comparison[] = [];
  for (let round = -rounds / 4; round < rounds; round++) {
    const time = { ours: await timed(ours), bare: await timed(bare) };
    if (round >= 0) times.push(time); // before that, the code is still being compiled
  }
  return { ...mediansOf(times), unsteady: !agree(times) };
};
