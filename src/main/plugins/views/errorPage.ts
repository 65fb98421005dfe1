import type { ServerResponse } from 'node:http';
import { escapeHtml } from '../../common/escapeHtml.ts';

const STYLE = 'body { margin: 48px; color: #9a9aa5; font: 13px system-ui } h1 { color: #e8e8ec; font-size: 16px }';

export const sendErrorPage = (response: ServerResponse, status: number, title: string, detail: string): void => {
  const head = `<meta charset="utf-8"><meta name="color-scheme" content="dark"><style>${STYLE}</style>`;
  response
    .writeHead(status, { 'content-type': 'text/html; charset=utf-8' })
    .end(
      `<!doctype html>${head}<title>${escapeHtml(title)}</title><h1>${escapeHtml(title)}</h1><p>${escapeHtml(detail)}</p>`,
    );
};
