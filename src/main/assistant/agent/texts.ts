import { sentences } from '../../common/sentences.ts';

/** What stands in the assistant's pane, and what the person is asked. */
export const say = sentences({
  fallback: {
    en: '{{preferred}} is not usable on this machine — Halvek started on {{label}} instead.',
    pt: '{{preferred}} não pode ser usado nesta máquina — o Halvek iniciou com {{label}}.',
  },
  noCli: {
    en: 'Halvek needs an AI CLI to run and none is installed. Install Claude Code, Codex, Gemini CLI, Cursor CLI or Grok CLI and log in once, then ask again.',
    pt: 'O Halvek precisa de um CLI de IA e nenhum está instalado. Instale Claude Code, Codex, Gemini CLI, Cursor CLI ou Grok CLI, faça login uma vez e peça de novo.',
  },
  noReadyCli: {
    en: 'Halvek found no usable AI CLI. Installed but not ready — {{hints}}. Finish the login (or set the API key in Settings) and ask again.',
    pt: 'O Halvek não encontrou um CLI de IA utilizável. Instalado, mas não pronto — {{hints}}. Conclua o login (ou defina a chave de API em Configurações) e peça de novo.',
  },
  evuUnusable: {
    en: 'The Evu Agent is not usable ({{reason}}).',
    pt: 'O Evu Agent não pode ser usado ({{reason}}).',
  },
  cannotStart: {
    en: 'Halvek cannot start on {{backend}}: {{reason}}.',
    pt: 'O Halvek não pode iniciar com {{backend}}: {{reason}}.',
  },
  needsSetup: { en: 'needs setup', pt: 'precisa ser configurado' },
  busy: {
    en: 'Halvek is still answering the previous question.',
    pt: 'O Halvek ainda está respondendo à pergunta anterior.',
  },
  tookTooLong: { en: 'Halvek took too long to answer.', pt: 'O Halvek demorou demais para responder.' },
  turnFailed: { en: 'Halvek turn failed ({{reason}}).', pt: 'O turno do Halvek falhou ({{reason}}).' },
  stopped: { en: 'Halvek was stopped.', pt: 'O Halvek foi parado.' },
  exited: { en: 'Halvek exited.', pt: 'O Halvek foi encerrado.' },

  question: { en: 'Shall I {{deeds}}? Say “confirm”.', pt: 'Posso {{deeds}}? Diga “confirma”.' },
  restIsShown: {
    en: 'This is long: all of it stands on the screen.',
    pt: 'É um texto longo: ele está inteiro na tela.',
  },
  inProject: { en: ' in {{name}}', pt: ' em {{name}}' },
  withTeam: { en: ' with the team {{name}}', pt: ' com a equipe {{name}}' },
  missionStart: { en: 'start a mission{{where}}{{who}}: {{text}}', pt: 'iniciar uma missão{{where}}{{who}}: {{text}}' },
  missionCreate: {
    en: 'prepare a mission{{where}}{{who}}: {{text}}',
    pt: 'preparar uma missão{{where}}{{who}}: {{text}}',
  },
  missionTell: { en: 'tell the maestro of {{name}}: {{text}}', pt: 'dizer ao maestro de {{name}}: {{text}}' },
  newMission: { en: 'the new mission', pt: 'nova missão' },
  missionPause: { en: 'pause the mission {{name}}', pt: 'pausar a missão {{name}}' },
  missionResume: { en: 'resume the mission {{name}}', pt: 'retomar a missão {{name}}' },
  missionAbort: { en: 'abort the mission {{name}}', pt: 'abortar a missão {{name}}' },
  missionArchive: { en: 'archive the mission {{name}}', pt: 'arquivar a missão {{name}}' },
  missionDelete: { en: 'delete the mission {{name}}', pt: 'apagar a missão {{name}}' },
  workspaceOpen: { en: 'open the folder {{name}}', pt: 'abrir a pasta {{name}}' },
  workspaceClose: { en: 'close the project {{name}}', pt: 'fechar o projeto {{name}}' },
  settingsSet: { en: 'change the settings: {{text}}', pt: 'mudar as configurações: {{text}}' },
  paneCreate: { en: 'open a terminal{{name}}{{where}}', pt: 'abrir um terminal{{name}}{{where}}' },
  paneClose: { en: 'close the terminal {{name}}', pt: 'fechar o terminal {{name}}' },
  show: { en: 'show it', pt: 'mostrar isso' },

  done: { en: 'Done', pt: 'Feito' },
  cancelled: { en: 'Okay, cancelled.', pt: 'Ok, cancelado.' },
  tooLate: { en: 'That question is closed. Ask me again.', pt: 'Essa pergunta já foi encerrada. Peça de novo.' },
  unanswered: {
    en: 'The window did not say whether that is done. Look before you ask again.',
    pt: 'A janela não disse se isso foi feito. Confira antes de pedir de novo.',
  },
});
