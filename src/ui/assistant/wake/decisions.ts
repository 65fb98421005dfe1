/** When the wake listener records, and what it may send. It is told the level and the time. */
export const TICK_MS = 60;
const SPEECH_RMS = 0.035;
const START_TICKS = 2;
const SILENCE_RMS = 0.02;
const SILENCE_MS = 400;
const MAX_BURST_MS = 1500;
const MIN_BURST_MS = 400;
const MIN_VOICED_MS = 250;
const MAX_REQUESTS_PER_MIN = 6;
const MINUTE_MS = 60_000;
const BASE_COOLDOWN_MS = 2000;
const MAX_COOLDOWN_MS = 30_000;
const MISS_DECAY_MS = 60_000;

/** A burst begins after the first sound of the name, so also without its H. */
export const WAKE = /halvek|\b(?:h?al|h?au|hel|ral)[ -]?[vw][eéi](?:ck|k|c|que|x)\b/i;

export class WakeDecisions {
  private burst: { start: number; lastVoice: number; voicedMs: number } | null = null;
  private aboveTicks = 0;
  private isBusy = false;
  private cooldownUntil = 0;
  private misses = 0;
  private lastBurstAt = 0;
  private sent: number[] = [];

  /** After "send" it waits for `answered`. */
  tick(level: number, now: number): 'record' | 'send' | 'drop' | null {
    const { burst } = this;
    if (!burst) return this.awaitSpeech(level, now);
    if (level >= SILENCE_RMS) {
      burst.lastVoice = now;
      burst.voicedMs += TICK_MS;
    }
    if (now - burst.lastVoice < SILENCE_MS && now - burst.start < MAX_BURST_MS) return null;
    this.burst = null;
    if (now - burst.start < MIN_BURST_MS || burst.voicedMs < MIN_VOICED_MS) return 'drop';
    this.sent = this.sent.filter((time) => now - time < MINUTE_MS);
    if (this.sent.length >= MAX_REQUESTS_PER_MIN) {
      this.cooldownUntil = this.sent[0]! + MINUTE_MS;
      return 'drop';
    }
    this.sent.push(now);
    this.isBusy = true;
    return 'send';
  }

  answered(isMatch: boolean, now: number): void {
    this.isBusy = false;
    this.misses = isMatch ? 0 : this.misses + 1;
    this.cooldownUntil = now + Math.min(BASE_COOLDOWN_MS * 2 ** this.misses, MAX_COOLDOWN_MS);
  }

  /** A key or a click: somebody is there. */
  personActed(now: number): void {
    this.misses = 0;
    this.cooldownUntil = Math.min(this.cooldownUntil, now + BASE_COOLDOWN_MS);
  }

  private awaitSpeech(level: number, now: number) {
    this.aboveTicks = now < this.cooldownUntil || this.isBusy || level < SPEECH_RMS ? 0 : this.aboveTicks + 1;
    if (this.aboveTicks < START_TICKS) return null;
    if (now - this.lastBurstAt > MISS_DECAY_MS) this.misses = 0;
    this.aboveTicks = 0;
    this.lastBurstAt = now;
    this.burst = { start: now, lastVoice: now, voicedMs: 0 };
    return 'record';
  }
}
