/** What the app itself writes into the maestro's pane. */
import { sentences } from '../common/sentences.ts';

export const say = sentences({
  claudeNotFound: { en: 'The `claude` CLI was not found on the PATH.', pt: 'CLI `claude` não encontrado no PATH.' },
  claudeFailed: { en: '`claude --version` exited with {{code}}.', pt: '`claude --version` saiu com {{code}}.' },
  textTooLong: {
    en: 'the text is too long for this CLI; shorten it or choose another maestro',
    pt: 'o texto é longo demais para este CLI; encurte-o ou escolha outro maestro',
  },
  notStarted: { en: 'the maestro did not start: {{reason}}', pt: 'o maestro não iniciou: {{reason}}' },
  resumingWithNew: {
    en: 'resuming the {{label}} maestro with the new message…',
    pt: 'retomando o maestro {{label}} com a nova mensagem…',
  },
  queued: {
    en: 'the {{label}} maestro gets your message with its next step.',
    pt: 'o maestro {{label}} recebe sua mensagem no próximo passo.',
  },
  resumingWithQueued: {
    en: 'resuming the {{label}} maestro with the queued message…',
    pt: 'retomando o maestro {{label}} com a mensagem enfileirada…',
  },
  awaitingUser: {
    en: 'the {{label}} maestro is waiting for your answer — it resumes when that comes.',
    pt: 'maestro {{label}} aguardando a resposta do usuário — retoma quando ela chegar.',
  },
  parked: {
    en: 'the {{label}} maestro is on hold — it resumes with the next message.',
    pt: 'maestro {{label}} em espera — retoma na próxima mensagem.',
  },
  parkedIdle: {
    en: 'the {{label}} maestro ended {{turns}} turns in a row without any action — on hold until the next message.',
    pt: 'maestro {{label}} encerrou {{turns}} turnos seguidos sem nenhuma ação — em espera até a próxima mensagem.',
  },
  hearsNews: {
    en: 'the {{label}} maestro goes on: there is news…',
    pt: 'o maestro {{label}} continua: há novidades…',
  },
  continuing: {
    en: "the {{label}} maestro's turn ended with the mission open — continuing…",
    pt: 'turno do maestro {{label}} terminou com a missão aberta — continuando…',
  },
  overloaded: {
    en: "the model's service is overloaded — the {{label}} maestro goes on in {{minutes}} min, or with your next message.",
    pt: 'o serviço do modelo está sobrecarregado — o maestro {{label}} continua em {{minutes}} min ou com sua próxima mensagem.',
  },
  notDelivered: {
    en: 'your message was not delivered yet — the {{label}} maestro has ended; it gets it when the mission goes on.',
    pt: 'mensagem do usuário não entregue — o maestro {{label}} terminou; ele a recebe quando a missão continuar.',
  },
  noServer: { en: 'none', pt: 'nenhum' },
  agentStarted: { en: '▸ {{label}} started', pt: '▸ {{label}} iniciado' },
  toldByCli: { en: 'as reported by the CLI', pt: 'relatado pelo CLI' },
  turns_one: { en: '{{count}} turn', pt: '{{count}} turno' },
  turns_other: { en: '{{count}} turns', pt: '{{count}} turnos' },
  turnDone: { en: '▪ turn finished', pt: '▪ turno concluído' },
  unknownError: { en: 'unknown error', pt: 'erro desconhecido' },
  error: { en: 'error', pt: 'erro' },
  started: { en: '▸ maestro started ({{cli}})', pt: '▸ maestro iniciado ({{cli}})' },
  turnFailed: { en: '✗ turn failed', pt: '✗ turno falhou' },
});
