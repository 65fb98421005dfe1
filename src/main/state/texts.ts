/** The state's notices and errors, and the plan of a Mock mission. */
import { sentences } from '../common/sentences.ts';

export const say = sentences({
  attachmentTooLarge: {
    en: '"{{name}}" has {{size}} MB — the limit for an attachment is 50 MB.',
    pt: '"{{name}}" tem {{size}} MB — o limite por anexo é 50 MB.',
  },
  oneQuestion: {
    en: 'A question is waiting for you on the card {{title}}: {{text}}',
    pt: 'Há uma pergunta esperando você no card {{title}}: {{text}}',
  },
  questions: {
    en: '{{asked}} questions are waiting for you on the card {{title}}. The first: {{text}}',
    pt: 'Há {{asked}} perguntas esperando você no card {{title}}. A primeira: {{text}}',
  },
  withOpenQuestions: { en: '{{sentence}} ({{open}} open)', pt: '{{sentence}} ({{open}} em aberto)' },
  settingsReset: {
    en: 'Some settings could not be read and are back at their defaults: look them through, your keys too. What was there is kept in {{file}}, in the table "damaged_rows".',
    pt: 'Algumas configurações não puderam ser lidas e voltaram ao padrão: confira-as, inclusive suas chaves. O que havia está guardado em {{file}}, na tabela "damaged_rows".',
  },
  recordsLeftOut: {
    en: 'Some of what was saved could not be read and is missing ({{count}}: {{tables}}). It is kept in {{file}}, in the table "damaged_rows".',
    pt: 'Parte do que foi salvo não pôde ser lida e está faltando ({{count}}: {{tables}}). Está guardada em {{file}}, na tabela "damaged_rows".',
  },
  stateNotOpened: {
    en: 'The file with all that was saved could not be opened: {{file}} ({{reason}}). Make sure that the disk has free space and that you may write there, then close the app and start it again.',
    pt: 'Não foi possível abrir o arquivo com tudo o que foi salvo: {{file}} ({{reason}}). Verifique se há espaço livre no disco e se você pode gravar nele; depois feche o app e abra-o de novo.',
  },
  stateRescued: {
    en: 'The file with all that was saved was damaged. What could still be read is here: look through your missions, bots and settings, as some may be missing or older. The damaged file is kept as {{file}}.',
    pt: 'O arquivo com tudo o que foi salvo estava danificado. O que ainda pôde ser lido está aqui: confira suas missões, bots e configurações, pois algo pode faltar ou estar desatualizado. O arquivo danificado foi guardado como {{file}}.',
  },
  pickFolder: { en: 'Choose the workspace folder', pt: 'Escolher pasta do workspace' },
  pickSkillFolder: {
    en: "Choose the skill's folder (with SKILL.md)",
    pt: 'Escolher a pasta da skill (com SKILL.md)',
  },
  noFolderDialog: {
    en: 'This machine has no dialog for choosing a folder: install zenity or kdialog, then try again.',
    pt: 'Esta máquina não tem um diálogo para escolher pastas: instale o zenity ou o kdialog e tente de novo.',
  },
  annotationsMission: { en: 'Browser annotations: {{comment}}', pt: 'Comentários na página: {{comment}}' },
  untilItGoesOn: { en: 'waits until the mission goes on', pt: 'espera até a missão continuar' },
  viaBoard: { en: 'answer on the board', pt: 'resposta no board' },
  viaAnnotations: { en: 'browser annotations', pt: 'anotações do navegador' },
  notResumed: {
    en: "The mission's maestro could not be resumed: {{summary}}",
    pt: 'Não foi possível retomar o maestro da missão: {{summary}}',
  },
  maestroKilled: {
    en: "The maestro's process was ended from outside (code {{code}}). Resuming the mission automatically.",
    pt: 'O processo do maestro foi encerrado por fora (código {{code}}). Retomando a missão automaticamente.',
  },
  maestroGaveUp: {
    en: 'The maestro ended without finishing the mission (code {{code}}).',
    pt: 'O maestro encerrou sem finalizar a missão (código {{code}}).',
  },
  maestroGaveUpSpoken: {
    en: 'Attention: the maestro ended without finishing the mission, code {{code}}. The mission was marked as failed.',
    pt: 'Atenção: o maestro encerrou sem finalizar a missão, código {{code}}. A missão foi marcada como falha.',
  },
  noOrchestration: { en: 'Orchestration has not been set up.', pt: 'Orquestração não inicializada.' },
  workspaceGone: { en: "The mission's workspace no longer exists.", pt: 'Workspace da missão não existe mais.' },
  maestroUnavailable: { en: 'The maestro is not available.', pt: 'Maestro indisponível.' },
  noUsableCli: {
    en: 'No maestro backend is usable. Usable CLIs: {{clis}}.',
    pt: 'Nenhum CLI pode ser o maestro. CLIs utilizáveis: {{clis}}.',
  },
  none: { en: 'none', pt: 'nenhum' },
  installCli: {
    en: 'Install Claude Code, Codex, Gemini CLI, Cursor CLI or Grok CLI and log in once.',
    pt: 'Instale Claude Code, Codex, Gemini CLI, Cursor CLI ou Grok CLI e faça login uma vez.',
  },
  needsSetup: { en: 'needs setup', pt: 'precisa ser configurado' },
  noFolder: {
    en: 'There is no folder {{path}}, so no project was opened.',
    pt: 'Não existe a pasta {{path}}, então nenhum projeto foi aberto.',
  },
  folderGone: {
    en: 'The project folder {{path}} does not exist. Put it back, or open the project at its new place.',
    pt: 'A pasta do projeto {{path}} não existe. Coloque-a de volta ou abra o projeto no novo local.',
  },
  unnamedMission: { en: 'mission', pt: 'missão' },
  tasksDone: { en: '{{done}}/{{all}} tasks done', pt: '{{done}}/{{all}} tarefas concluídas' },
  tasksFailed: { en: '{{failed}} failed', pt: '{{failed}} falharam' },
  notMerged: { en: 'the branch {{branch}} is not merged', pt: 'a branch {{branch}} não foi mesclada' },
  spent: { en: '{{amount}} spent', pt: '{{amount}} gastos' },
  aborted: { en: 'aborted', pt: 'abortada' },
  maestroStalled: {
    en: 'The maestro has stopped moving the mission on (several turns without any action). Send a message to resume it.',
    pt: 'O maestro parou de avançar a missão (turnos seguidos sem nenhuma ação). Mande uma mensagem para retomá-lo.',
  },
  maestroRefused: {
    en: 'The maestro cannot go on: “{{reason}}” Once that is settled, send it a message to resume.',
    pt: 'O maestro não pode continuar: “{{reason}}” Quando isso estiver resolvido, mande uma mensagem para retomá-lo.',
  },
  budgetReached: {
    en: 'Budget cap reached — raise the cap to continue.',
    pt: 'Teto atingido — aumente o teto para continuar.',
  },
  ofMission: { en: 'Mission {{name}}: {{text}}', pt: 'Missão {{name}}: {{text}}' },
  needsPassword: {
    en: "A pane asks for a password — type it in the pane's field.",
    pt: 'Um pane pede uma senha — digite no campo do pane.',
  },
  pluginMissing: { en: 'plugin {{pluginId}} is not installed', pt: 'plugin {{pluginId}} não está instalado' },
  noMemoryToWake: {
    en: 'No free memory to resume {{label}}: {{reason}} {{suggestion}}',
    pt: 'Sem memória livre para retomar {{label}}: {{reason}} {{suggestion}}',
  },
  unknownMaestroModel: { en: 'unknown maestro model: {{model}}', pt: 'modelo de maestro desconhecido: {{model}}' },
  skillReview: { en: 'Skill review', pt: 'Revisão de skills' },
  workspaceBusy: {
    en: 'The mission "{{name}}" is still under way — pause or abort it before closing the workspace.',
    pt: 'A missão "{{name}}" ainda está em andamento — pause ou aborte antes de fechar o workspace.',
  },
  archivesNoWork: {
    en: 'The mission "{{name}}" is still under way — pause or abort it before archiving it.',
    pt: 'A missão "{{name}}" ainda está em andamento — pause ou aborte antes de arquivar.',
  },
  templateNotEdited: { en: 'template squads cannot be edited', pt: 'squads template não podem ser editados' },
  templateNotRemoved: { en: 'template squads cannot be removed', pt: 'squads template não podem ser removidos' },
  squadMissing: { en: 'squad {{id}} does not exist', pt: 'squad {{id}} não existe' },
  squadInUse: {
    en: 'the mission "{{name}}" still uses this squad — delete the mission before removing the squad',
    pt: 'a missão "{{name}}" ainda referencia este squad — exclua a missão antes de remover o squad',
  },
  squadNeedsName: { en: 'the squad needs a name', pt: 'o squad precisa de um nome' },
  squadNeedsAgent: { en: 'the squad needs at least one agent', pt: 'o squad precisa de pelo menos um agente' },
  unknownAgents: { en: 'unknown agents: {{agents}}', pt: 'agentes desconhecidos: {{agents}}' },
  unknownMaestro: { en: 'unknown maestro: {{agent}}', pt: 'maestro desconhecido: {{agent}}' },
  unknownPoolModels: { en: 'unknown models in the pool: {{models}}', pt: 'modelos desconhecidos no pool: {{models}}' },
  modelForStranger: {
    en: 'a model for an agent outside the squad: {{agentId}}',
    pt: 'modelo para agente fora do squad: {{agentId}}',
  },
  unknownAgentModel: {
    en: 'unknown model for the agent {{agentId}}: {{model}}',
    pt: 'modelo desconhecido para o agente {{agentId}}: {{model}}',
  },
  'mock.design': { en: 'Extract the design DNA from the reference', pt: 'Extrair o design-DNA da referência' },
  'mock.implement': { en: 'Implement the core of {{squad}}', pt: 'Implementar o núcleo de {{squad}}' },
  'mock.refactor': { en: 'Refactor and align with the contract', pt: 'Refatorar e alinhar ao contrato' },
  'mock.review': { en: 'Review gate on the diff', pt: 'Gate de revisão sobre o diff' },
  'mock.audit': {
    en: "Audit the card's security before the reviewer",
    pt: 'Auditar segurança do card antes do reviewer',
  },
  'mock.manifest': { en: 'Write the manifest and handoff', pt: 'Escrever manifesto e handoff' },
  'mock.brief': { en: 'Carry out the brief', pt: 'Executar o brief' },
  'mock.other': { en: 'Task of {{agentId}}', pt: 'Tarefa de {{agentId}}' },
  'mock.fix': {
    en: 'Fix the vulnerability that the security audit found',
    pt: 'Corrigir vulnerabilidade apontada pela auditoria de segurança',
  },
  'mock.fixPrompt': {
    en: 'Fix the vulnerability that failed the security audit — {{brief}}',
    pt: 'Corrigir a vulnerabilidade reprovada na auditoria de segurança — {{brief}}',
  },
  'mock.reaudit': { en: 'Audit security again after the fix', pt: 'Reauditar segurança após a correção' },
  'mock.reauditPrompt': {
    en: 'Audit the fixed card again and pass the security gate — {{brief}}',
    pt: 'Reauditar o card corrigido e aprovar o gate de segurança — {{brief}}',
  },
  'mock.merge': {
    en: "Review the diff and merge in the mission's worktree",
    pt: 'Revisar o diff e fazer merge no worktree da missão',
  },
  'mock.mergePrompt': {
    en: "Review the mission's diff, and merge if the {{gates}} gates pass.",
    pt: 'Revise o diff da missão e faça merge se os {{gates}} gates passarem.',
  },
  'mock.delivered': { en: 'delivered', pt: 'entregue' },
});
