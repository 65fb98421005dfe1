/** Recognises development servers by what they print. */
import { stripAnsi } from '../../panes/detect.ts';

export type ServiceKind = 'web' | 'api' | 'docs' | 'unknown';

export interface Hit {
  host: string;
  port: number;
  path: string;
  kind: ServiceKind;
  label: string;
}

/** Earlier lines often name the program that prints the address. */
const CONTEXT_LINES = 4;
/** Of one line no more is kept or looked at: 66,000 characters of "ready " held the port pattern for 0.4 s. */
const MAX_CARRY = 4000;

const LOOPBACK = ['localhost', '127.0.0.1', '0.0.0.0', '::1', '[::1]', '::', '[::]'];
export const isLoopback = (host: string): boolean => LOOPBACK.includes(host.toLowerCase());
export const canonicalHost = (host: string): string => (isLoopback(host) ? 'localhost' : host.toLowerCase());

const isLanIp = (host: string) => {
  const [first, second = 0] = host.split('.').map(Number);
  return (
    first === 10 ||
    first === 127 ||
    (first === 192 && second === 168) ||
    (first === 172 && second >= 16 && second <= 31)
  );
};

/** The host ends where it seems to: "localhost.example.com" is somebody else's. */
const ADDRESS =
  /(https?):\/\/(localhost|\[::1?\]|\d{1,3}(?:\.\d{1,3}){3}|[a-z\d-]+\.local)(?!\.?[a-z\d-])(?::(\d{1,5}))?(\/[^\s"'<>)\]]*)?/gi;
const LISTENING =
  /listening\s+(?:on|at)\s+(?:(?:https?:\/\/)?(?:localhost|127\.0\.0\.1|0\.0\.0\.0|\[::1?\]|::1?)?:)?(\d{2,5})\b(?!\.\d)/i;
const SERVING = /\b(?:listening|running|started|serving|available|ready|bound)\b/i;
const PORT = /\bport\s*(?::\s*)?(\d{2,5})\b/i;
/** One of these is in every line that announces a service. */
const CUE = /:\/\/|listening|port/i;

const word = (words: string) => new RegExp(`\\b(?:${words})\\b`, 'i');
const DOCS_PATH = /\/(?:swagger|api-docs|docs|openapi|redoc)\b/i;
const DOCS_WORD = word('swagger|openapi|api-docs|redoc|docs|documentation');

const named = (kind: ServiceKind, role: string, names: Record<string, string>) =>
  Object.entries(names).map(([name, words]) => ({ pattern: word(words), kind, label: `${role} (${name})` }));

/** The first whose word stands near the address tells what it is. */
const PROGRAMS = [
  ...named('web', 'Front-end', {
    Vite: 'vite',
    'Next.js': 'next',
    Nuxt: 'nuxt',
    Astro: 'astro',
    SvelteKit: 'svelte|sveltekit',
    Angular: 'angular',
    Vue: 'vue',
    Webpack: 'webpack',
    Storybook: 'storybook',
    React: 'react',
  }),
  ...named('api', 'API', {
    NestJS: 'nest|nestjs',
    Fastify: 'fastify',
    Express: 'express',
    FastAPI: 'fastapi',
    Uvicorn: 'uvicorn',
    Django: 'django',
    Flask: 'flask',
    Rails: 'rails|puma',
    Spring: 'spring',
    GraphQL: 'graphql',
    Hono: 'hono',
  }),
  { pattern: word('api'), kind: 'api', label: 'API' },
  { pattern: DOCS_WORD, kind: 'docs', label: 'Docs' },
] as const;

export const inferKind = (path: string, line: string, context: readonly string[]): Pick<Hit, 'kind' | 'label'> => {
  const near = [line, ...context].join('\n');
  if (DOCS_PATH.test(path) || DOCS_WORD.test(line)) {
    return { kind: 'docs', label: /swagger/i.test(near) ? 'Swagger UI' : /redoc/i.test(near) ? 'ReDoc' : 'Docs' };
  }
  const program = PROGRAMS.find(({ pattern }) => pattern.test(near));
  if (program) return { kind: program.kind, label: program.label };
  return /(?:local|network)\s*:/i.test(line)
    ? { kind: 'web', label: 'Front-end' }
    : { kind: 'unknown', label: 'Service' };
};

const isPort = (port: number) => port >= 1 && port <= 65_535;

const barePort = (line: string): number => {
  const serving = SERVING.exec(line);
  return Number((LISTENING.exec(line) ?? (serving && PORT.exec(line.slice(serving.index))))?.[1]);
};

/** The services that one line announces. `context` holds the lines before it. */
export const sniffLine = (line: string, context: readonly string[] = []): Hit[] => {
  const hits = new Map<string, Hit>();
  const add = (host: string, port: number, path: string) => {
    if (!isPort(port)) return;
    const { kind, label } = inferKind(path, line, context);
    const suffix = host !== 'localhost' && /network/i.test(line) ? ' (network)' : '';
    hits.set(`${host}:${port}${path}`, { host, port, path, kind, label: label + suffix });
  };
  for (const [, scheme, name, port, path = ''] of line.matchAll(ADDRESS)) {
    const host = canonicalHost(name!);
    if (host !== 'localhost' && !isLanIp(host) && !host.endsWith('.local')) continue;
    const bare = path.replace(/(?<![.,;:!?])[.,;:!?]+$/, '').replace(/(?<!\/)\/+$/, '');
    add(host, port ? Number(port) : scheme!.toLowerCase() === 'https' ? 443 : 80, bare || '/');
  }
  if (hits.size === 0) add('localhost', barePort(line), '/');
  return [...hits.values()];
};

/** Reads the output of one pane, which comes in chunks that end anywhere. */
export class OutputSniffer {
  /** Raw: servers print their port in bold, and a chunk may end within that sequence. */
  #unfinished = '';
  #context: string[] = [];

  /** All output of all panes comes through here, so only the lines with a cue are cut out and read. */
  read(chunk: string): Hit[] {
    const raw = this.#unfinished + chunk;
    const end = raw.lastIndexOf('\n') + 1;
    this.#unfinished = raw.slice(Math.max(end, raw.length - MAX_CARRY));
    if (end === 0) return [];

    const text = stripAnsi(raw.slice(0, end));
    const hits: Hit[] = [];
    const cues = new RegExp(CUE, 'gi');
    for (let cue = cues.exec(text); cue; cue = cues.exec(text)) {
      const start = text.lastIndexOf('\n', cue.index) + 1;
      const lineEnd = text.indexOf('\n', cue.index);
      cues.lastIndex = lineEnd < 0 ? text.length : lineEnd; // a title sequence may have taken the last line break
      const line = cut(text.slice(start, cues.lastIndex));
      if (line.includes('://') || isPort(barePort(line))) hits.push(...sniffLine(line, this.#linesBefore(text, start)));
    }
    this.#context = this.#linesBefore(text, text.length);
    return hits;
  }

  /** The newest first. */
  #linesBefore(text: string, position: number): string[] {
    const lines: string[] = [];
    for (let end = position - 1; end > 0 && lines.length < CONTEXT_LINES;) {
      const start = text.lastIndexOf('\n', end - 1) + 1;
      const line = cut(text.slice(start, end));
      if (line) lines.push(line);
      end = start - 1;
    }
    return [...lines, ...this.#context].slice(0, CONTEXT_LINES);
  }
}

const cut = (line: string) => line.trim().slice(0, MAX_CARRY);
