import type { Pane } from '@halvek/shared/domain/pane';
import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import { ScreenReader } from '../../panes/screenReader.ts';
import { defaultProbe } from './probe.ts';
import { canonicalHost, type Hit, inferKind, OutputSniffer, type ServiceKind } from './sniff.ts';

export interface RunningService extends Hit {
  /** One for each mission, host and port. */
  id: string;
  missionId: string | null;
  paneId: string | null;
  url: string;
  source: 'detected' | 'declared';
  status: 'unknown' | 'up' | 'down';
  firstSeenAt: number;
  lastSeenAt: number;
}

interface Entry extends Omit<RunningService, 'url'> {
  scheme: 'http' | 'https';
  downSince: number | null;
}

interface ServicesOptions {
  getPane: (paneId: string) => Pick<Pane, 'missionId' | 'closedAt'> | undefined;
  /** null for a pane whose output is plain lines. */
  screenText?: (paneId: string) => string | null;
  /** The bridge's own: it is no service of the project. */
  ignorePorts: () => readonly number[];
  /** Something that a companion sees of this mission's services has changed. */
  onChange: (missionId: string | null) => void;
  probe?: (host: string, port: number) => Promise<boolean>;
  now?: () => number;
}

interface Sniffer {
  output: OutputSniffer;
  /** Claude Code and Codex print no line feed at all: of an agent's pane, the screen is read. */
  screen: ScreenReader | null;
  timer?: NodeJS.Timeout | undefined;
}

/** While an agent prints. */
const SCREEN_LOOK_MS = 1000;
const PROBE_INTERVAL_MS = 10_000;
/** A service that is down this long, and whose pane is closed, is forgotten. */
const DROP_AFTER_MS = 60_000;
/** A pane can print thousands of addresses. */
export const MAX_PROBES = 32;

const DEFAULT_PORTS = { http: 80, https: 443 };

const entryKey = (missionId: string | null, host: string, port: number) =>
  `svc:${missionId ?? 'global'}:${host}:${port}`;

const toService = (entry: Entry): RunningService => {
  const { scheme, downSince: _, ...service } = entry;
  const { host, port, path } = service;
  return { ...service, url: `${scheme}://${host}${port === DEFAULT_PORTS[scheme] ? '' : `:${port}`}${path}` };
};

/** The project's development servers: found in the panes' output or declared by a maestro, and probed for life. */
export class RunningServicesService {
  readonly #options: Required<ServicesOptions>;
  readonly #detected = new Map<string, Entry>();
  readonly #declared = new Map<string, Entry>();
  readonly #sniffers = new Map<string, Sniffer>();
  /** By host and port: each waits once, however many entries want it. */
  readonly #toProbe = new Map<string, Set<Entry>>();
  readonly #probers = new Set<Promise<void>>();
  #timer: NodeJS.Timeout | undefined;
  #isInPass = false;

  constructor(options: ServicesOptions) {
    this.#options = { screenText: () => null, probe: defaultProbe, now: Date.now, ...options };
  }

  stop(): void {
    clearInterval(this.#timer);
    for (const { timer } of this.#sniffers.values()) clearTimeout(timer);
    for (const table of [this.#detected, this.#declared, this.#sniffers, this.#toProbe]) table.clear();
  }

  handlePaneEvent(event: PaneEvent): void {
    const { paneId } = event;
    if (event.type === 'exit') {
      clearTimeout(this.#sniffers.get(paneId)?.timer);
      this.#sniffers.delete(paneId);
    }
    if (event.type !== 'data') return;
    const sniffer = this.#sniffers.get(paneId) ?? this.#newSniffer(paneId);
    if (sniffer.screen) this.#lookSoon(paneId, sniffer);
    else this.#found(paneId, sniffer.output.read(event.chunk));
  }

  #newSniffer(paneId: string): Sniffer {
    const hasScreen = this.#options.screenText(paneId) !== null;
    const sniffer = { output: new OutputSniffer(), screen: hasScreen ? new ScreenReader('') : null };
    this.#sniffers.set(paneId, sniffer);
    return sniffer;
  }

  #lookSoon(paneId: string, sniffer: Sniffer): void {
    sniffer.timer ??= setTimeout(() => {
      sniffer.timer = undefined;
      this.#found(paneId, sniffer.output.read(sniffer.screen!.read(this.#options.screenText(paneId) ?? '')));
      if (sniffer.screen!.isMoving) this.#lookSoon(paneId, sniffer);
    }, SCREEN_LOOK_MS).unref();
  }

  #found(paneId: string, hits: readonly Hit[]): void {
    if (hits.length === 0) return;
    const missionId = this.#options.getPane(paneId)?.missionId ?? null;
    const ignored = this.#options.ignorePorts();
    const changes = hits.filter((hit) => !ignored.includes(hit.port) && this.#upsertDetected(missionId, paneId, hit));
    if (changes.length > 0) this.#options.onChange(missionId);
  }

  /** Replaces what the mission has declared. With one bad address, nothing changes. */
  setDeclared(
    missionId: string,
    services: readonly { url: string; label: string; kind?: ServiceKind | undefined }[],
  ): RunningService[] {
    const now = this.#options.now();
    const entries = services.map(({ url: text, label, kind }): Entry => {
      const url = URL.parse(text);
      if (!url) throw new Error(`Invalid service URL "${text}".`);
      const scheme = url.protocol.slice(0, -1);
      if (scheme !== 'http' && scheme !== 'https') throw new Error(`Service URL "${text}" must be http(s).`);
      const place = { host: canonicalHost(url.hostname), port: Number(url.port || DEFAULT_PORTS[scheme]) };
      const id = entryKey(missionId, place.host, place.port);
      const { status = 'unknown', firstSeenAt = now, downSince = null } = this.#declared.get(id) ?? {};
      return {
        ...place,
        id,
        missionId,
        paneId: null,
        source: 'declared',
        scheme,
        path: url.pathname,
        label: label.trim() || 'Service',
        kind: kind ?? inferKind(url.pathname, label, []).kind,
        status,
        firstSeenAt,
        lastSeenAt: now,
        downSince,
      };
    });
    for (const old of this.#declared.values()) if (old.missionId === missionId) this.#declared.delete(old.id);
    for (const entry of entries) this.#declared.set(entry.id, entry);
    this.#probe(entries.filter(({ status }) => status === 'unknown'));
    this.#options.onChange(missionId);
    return this.list(missionId);
  }

  /** The services of one mission, or all. What is declared wins over what was found at the same place. */
  list(missionId: string | null = null): RunningService[] {
    const merged = new Map(this.#detected);
    for (const declared of this.#declared.values()) {
      const found = merged.get(declared.id) ?? declared;
      merged.set(declared.id, {
        ...declared,
        paneId: found.paneId,
        status: found.status === 'unknown' ? declared.status : found.status,
        firstSeenAt: Math.min(found.firstSeenAt, declared.firstSeenAt),
        lastSeenAt: Math.max(found.lastSeenAt, declared.lastSeenAt),
      });
    }
    return [...merged.values()]
      .filter((entry) => missionId === null || entry.missionId === missionId)
      .map(toService)
      .sort((a, b) => a.firstSeenAt - b.firstSeenAt || a.port - b.port);
  }

  async probeAll(): Promise<void> {
    if (this.#isInPass) return;
    this.#isInPass = true;
    this.#probe([...this.#detected.values(), ...this.#declared.values()]);
    await Promise.all(this.#probers);
    this.#isInPass = false;
    this.#sweep();
  }

  /** Whether a companion would see a difference. */
  #upsertDetected(missionId: string | null, paneId: string, hit: Hit): boolean {
    const now = this.#options.now();
    const id = entryKey(missionId, hit.host, hit.port);
    const known = this.#detected.get(id);
    if (known) {
      const changes = {
        ...(known.paneId !== paneId && { paneId }),
        ...(known.kind === 'unknown' && hit.kind !== 'unknown' && { kind: hit.kind, label: hit.label }),
        ...(known.path === '/' && hit.path !== '/' && hit.kind === 'docs' && { path: hit.path }),
      };
      Object.assign(known, changes, { lastSeenAt: now });
      return Object.keys(changes).length > 0;
    }
    const entry: Entry = {
      ...hit,
      id,
      missionId,
      paneId,
      source: 'detected',
      scheme: hit.port === 443 ? 'https' : 'http',
      status: 'unknown',
      firstSeenAt: now,
      lastSeenAt: now,
      downSince: null,
    };
    this.#detected.set(id, entry);
    this.#probe([entry]);
    return true;
  }

  #probe(entries: readonly Entry[]): void {
    if (entries.length > 0) this.#timer ??= setInterval(() => void this.probeAll(), PROBE_INTERVAL_MS).unref();
    for (const entry of entries) {
      const place = `${entry.host}:${entry.port}`;
      this.#toProbe.set(place, (this.#toProbe.get(place) ?? new Set<Entry>()).add(entry));
    }
    while (this.#toProbe.size > 0 && this.#probers.size < MAX_PROBES) {
      const prober = this.#probeWaiting().finally(() => this.#probers.delete(prober));
      this.#probers.add(prober);
    }
  }

  async #probeWaiting(): Promise<void> {
    for (const [place, entries] of this.#toProbe) {
      this.#toProbe.delete(place);
      const { host, port } = entries.values().next().value!;
      const isUp = await this.#options.probe(host, port).catch(() => false);
      for (const entry of entries) this.#applyStatus(entry, isUp ? 'up' : 'down');
    }
  }

  #applyStatus(entry: Entry, status: 'up' | 'down'): void {
    const now = this.#options.now();
    entry.downSince = status === 'up' ? null : (entry.downSince ?? now);
    if (status === 'up') entry.lastSeenAt = now;
    if (entry.status === status) return;
    entry.status = status;
    this.#options.onChange(entry.missionId);
  }

  #sweep(): void {
    const { getPane, now, onChange } = this.#options;
    const changed = new Set<string | null>();
    for (const { id, missionId, paneId, downSince } of this.#detected.values()) {
      if (downSince === null || now() - downSince < DROP_AFTER_MS || getPane(paneId!)?.closedAt === null) continue;
      this.#detected.delete(id);
      changed.add(missionId);
    }
    for (const missionId of changed) onChange(missionId);
  }
}
