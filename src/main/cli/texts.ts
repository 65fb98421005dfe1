/** What the person has to do before an agent CLI can work. The {{command}} is one that their own terminal finds. */
import { sentences } from '../common/sentences.ts';

export const say = sentences({
  claudeLogin: {
    en: 'Run `{{command}}` in a terminal and log in once.',
    pt: 'Execute `{{command}}` em um terminal e faça login uma vez.',
  },
  claudeWizard: {
    en: "Authenticated, but the CLI's first-run wizard was not completed. Run `{{command}}` in a terminal once and pick the theme.",
    pt: 'Login feito, mas o assistente de primeiro uso do CLI não foi concluído. Execute `{{command}}` em um terminal uma vez e escolha o tema.',
  },
  codexLogin: {
    en: 'Run `{{command}} login` in a terminal, or set an OpenAI API key in Settings.',
    pt: 'Execute `{{command}} login` em um terminal ou defina uma chave de API da OpenAI em Configurações.',
  },
  geminiLogin: {
    en: 'Run `{{command}}` in a terminal and pick a login method, or set a Gemini API key in Settings.',
    pt: 'Execute `{{command}}` em um terminal e escolha um método de login ou defina uma chave de API do Gemini em Configurações.',
  },
  grokLogin: {
    en: 'Run `{{command}} login` in a terminal (SuperGrok or X Premium+), or set XAI_API_KEY.',
    pt: 'Execute `{{command}} login` em um terminal (SuperGrok ou X Premium+) ou defina XAI_API_KEY.',
  },
  cursorLogin: {
    en: 'Run `{{command}} login` in a terminal, or set CURSOR_API_KEY.',
    pt: 'Execute `{{command}} login` em um terminal ou defina CURSOR_API_KEY.',
  },
  logInAgain: {
    en: 'To log in again, run /login in a pane or terminal with this CLI.',
    pt: 'Para entrar de novo, execute /login em um pane ou terminal com este CLI.',
  },
  damagedSettings: {
    en: 'The settings in {{file}} are damaged. {{reason}}',
    pt: 'As configurações em {{file}} estão danificadas. {{reason}}',
  },
  notFound: { en: 'CLI `{{command}}` not found on PATH.', pt: 'CLI `{{command}}` não encontrado no PATH.' },
  cursorNotFound: {
    en: 'CLI `cursor-agent` (or `agent`) not found on PATH.',
    pt: 'CLI `cursor-agent` (ou `agent`) não encontrado no PATH.',
  },
  codexLoggedOut: {
    en: 'Codex CLI is installed but not logged in: run `codex login` or set an OpenAI API key.',
    pt: 'O Codex CLI está instalado, mas sem login: execute `codex login` ou defina uma chave de API da OpenAI.',
  },
  geminiLoggedOut: {
    en: 'Gemini CLI is installed but not logged in: run `gemini` once or set a Gemini API key.',
    pt: 'O Gemini CLI está instalado, mas sem login: execute `gemini` uma vez ou defina uma chave de API do Gemini.',
  },
  grokLoggedOut: {
    en: 'Grok CLI is installed but not logged in: run `grok login` or set an xAI API key.',
    pt: 'O Grok CLI está instalado, mas sem login: execute `grok login` ou defina uma chave de API da xAI.',
  },
  cursorLoggedOut: {
    en: 'Cursor CLI is installed but not logged in: run `cursor-agent login` or set a Cursor API key.',
    pt: 'O Cursor CLI está instalado, mas sem login: execute `cursor-agent login` ou defina uma chave de API do Cursor.',
  },
  evuNotFound: { en: 'Evu Agent binary not found.', pt: 'O programa do Evu Agent não foi encontrado.' },
  evuLoggedOut: {
    en: 'Evu Agent has no credential on this machine yet.',
    pt: 'O Evu Agent ainda não tem credencial nesta máquina.',
  },
});
