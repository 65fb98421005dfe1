/** Why there are no numbers for an account. */
import { sentences } from '../../common/sentences.ts';

export const say = sentences({
  notFound: {
    en: 'The {{name}} CLI (`{{command}}`) was not found on PATH.',
    pt: 'O CLI {{name}} (`{{command}}`) não foi encontrado no PATH.',
  },
  onlyKey: {
    en: '{{name}} works with an API key (pay-as-you-go), which has no subscription quota to measure.',
    pt: '{{name}} funciona com uma chave de API (paga pelo uso), que não tem cota de assinatura para medir.',
  },
  noLogin: {
    en: 'No {{name}} login found. Run `{{command}}`.',
    pt: 'Nenhum login do {{name}} encontrado. Execute `{{command}}`.',
  },
  noPublicUsage: {
    en: 'The Gemini CLI has no public API for subscription usage limits.',
    pt: 'O Gemini CLI não tem uma API pública para os limites da assinatura.',
  },

  claudeNoLogin: {
    en: 'No Claude Code subscription login found (neither ~/.claude/.credentials.json nor the login Keychain). Run `claude` and log in.',
    pt: 'Nenhum login de assinatura do Claude Code encontrado (nem em ~/.claude/.credentials.json, nem nas Chaves do macOS). Execute `claude` e faça login.',
  },
  claudeRejected: {
    en: 'The Claude Code login was rejected by the usage endpoint. Run `claude` and log in again.',
    pt: 'O serviço de uso recusou o login do Claude Code. Execute `claude` e faça login de novo.',
  },
  claudeNoWindow: {
    en: 'The Anthropic usage endpoint answered, but carried no session or weekly window.',
    pt: 'O serviço de uso da Anthropic respondeu, mas sem limite de sessão nem semanal.',
  },
  claudeRateLimited: {
    en: 'Claude usage is rate limited (HTTP 429), retrying at {{time}}.',
    pt: 'O serviço de uso do Claude pediu uma pausa (HTTP 429); nova tentativa às {{time}}.',
  },

  codexNoAccount: {
    en: 'Codex CLI is not logged in (`account/read` returned no account). Run `codex login`.',
    pt: 'O Codex CLI está sem login (`account/read` não devolveu uma conta). Execute `codex login`.',
  },
  codexNoLogin: {
    en: 'Codex CLI is installed but not logged in (no ChatGPT session in ~/.codex/auth.json). Run `codex login`.',
    pt: 'O Codex CLI está instalado, mas sem login (nenhuma sessão do ChatGPT em ~/.codex/auth.json). Execute `codex login`.',
  },
  codexNoWindow: {
    en: 'The codex app-server answered, but carried no primary or secondary rate-limit window.',
    pt: 'O codex app-server respondeu, mas sem limite primário nem secundário.',
  },
  codexFailed: {
    en: 'codex app-server call failed: {{error}}',
    pt: 'A chamada ao codex app-server falhou: {{error}}',
  },

  grokOnlyKey: {
    en: 'The Grok CLI is signed in with an API key (pay-as-you-go), which has no subscription quota to measure.',
    pt: 'O Grok CLI está com uma chave de API (paga pelo uso), que não tem cota de assinatura para medir.',
  },
  grokUnknownShape: {
    en: 'The Grok billing endpoint answered in a shape this app does not recognise.',
    pt: 'O serviço de cobrança do Grok respondeu num formato que este app não reconhece.',
  },
  grokRefresh: {
    en: 'Open the Grok CLI once to refresh it, or run `grok login`.',
    pt: 'Abra o Grok CLI uma vez para renová-lo ou execute `grok login`.',
  },
  cursorUnknownShape: {
    en: 'The Cursor usage endpoint answered in a shape this app does not recognise.',
    pt: 'O serviço de uso do Cursor respondeu num formato que este app não reconhece.',
  },
  cursorAgain: { en: 'Run `cursor-agent login` again.', pt: 'Execute `cursor-agent login` de novo.' },

  unreachable: {
    en: 'Could not reach the {{service}} usage endpoint: {{error}}',
    pt: 'Não foi possível alcançar o serviço de uso ({{service}}): {{error}}',
  },
  notSent: { en: 'the request was not sent', pt: 'o pedido não foi enviado' },
  rejected: {
    en: 'The {{service}} login was rejected by the usage endpoint (HTTP {{status}}).',
    pt: 'O serviço de uso ({{service}}) recusou o login (HTTP {{status}}).',
  },
  rateLimited: {
    en: 'The {{service}} usage endpoint answered HTTP 429 (rate limited).',
    pt: 'O serviço de uso ({{service}}) respondeu HTTP 429 (pedidos demais).',
  },
  answered: {
    en: 'The {{service}} usage endpoint answered HTTP {{status}}.',
    pt: 'O serviço de uso ({{service}}) respondeu HTTP {{status}}.',
  },
  notJson: {
    en: 'The {{service}} usage endpoint answered with a body that is not JSON.',
    pt: 'O serviço de uso ({{service}}) respondeu algo que não é JSON.',
  },
  notYet: { en: 'Not fetched yet.', pt: 'Ainda não consultado.' },
  newerOnFile: {
    en: 'A newer reading is already on file (fetched at {{time}}).',
    pt: 'Já existe uma leitura mais nova (de {{time}}).',
  },
});
