/** What the rules say back, in the language of the request. The `f_` keys name a setting inside another phrase. */
const SAY = {
  unknown: {
    en: 'I did not understand. You can ask me to navigate, create missions, switch projects or change settings.',
    pt: 'Não entendi. Você pode pedir para navegar, criar missões, trocar de projeto ou mudar configurações.',
  },
  help: {
    en: 'I can navigate screens, create and manage missions, switch or open projects, manage panes and change settings.',
    pt: 'Posso navegar entre telas, criar e gerenciar missões, trocar ou abrir projetos, gerenciar terminais e mudar configurações.',
  },
  navigate_home: { en: 'Going home.', pt: 'Indo para o início.' },
  navigate_cockpit: { en: 'Opening the cockpit.', pt: 'Abrindo o cockpit.' },
  navigate_squads: { en: 'Opening the new mission screen.', pt: 'Abrindo a tela de nova missão.' },
  navigate_settings: { en: 'Opening settings.', pt: 'Abrindo as configurações.' },
  navigate_marketplace: { en: 'Opening the marketplace.', pt: 'Abrindo o marketplace.' },
  navigate_skills: { en: 'Opening skills.', pt: 'Abrindo as skills.' },
  navigate_memory: { en: 'Opening memory.', pt: 'Abrindo a memória.' },
  tab_terminals: { en: 'Showing the terminals.', pt: 'Mostrando os terminais.' },
  tab_board: { en: 'Showing the board.', pt: 'Mostrando o quadro.' },
  tab_skills: { en: 'Showing the skills tab.', pt: 'Mostrando a aba de skills.' },
  workspaceActivate: { en: 'Switching to project {name}.', pt: 'Trocando para o projeto {name}.' },
  workspaceOpen: { en: 'Opening a new project.', pt: 'Abrindo um novo projeto.' },
  workspaceClose: { en: 'Closing project {name}.', pt: 'Fechando o projeto {name}.' },
  workspaceMissing: { en: 'I could not find a project called {name}.', pt: 'Não encontrei um projeto chamado {name}.' },
  missionCreate: { en: 'Creating the mission.', pt: 'Criando a missão.' },
  missionSwitch: { en: 'Switching to mission {name}.', pt: 'Trocando para a missão {name}.' },
  missionPause: { en: 'Pausing mission {name}.', pt: 'Pausando a missão {name}.' },
  missionResume: { en: 'Resuming mission {name}.', pt: 'Retomando a missão {name}.' },
  missionAbort: { en: 'Aborting mission {name}.', pt: 'Abortando a missão {name}.' },
  missionArchive: { en: 'Archiving mission {name}.', pt: 'Arquivando a missão {name}.' },
  missionDelete: { en: 'Deleting mission {name}.', pt: 'Apagando a missão {name}.' },
  missionMissing: { en: 'I could not find a mission called {name}.', pt: 'Não encontrei uma missão chamada {name}.' },
  missionWhich: {
    en: 'Which mission do you mean: {names}? Say its name, or “the first”.',
    pt: 'Qual missão você quer dizer: {names}? Diga o nome, ou “a primeira”.',
  },
  noActiveMission: { en: 'There is no active mission.', pt: 'Não há missão ativa.' },
  noActiveWorkspace: { en: 'There is no active project.', pt: 'Não há projeto ativo.' },
  missionTell: { en: 'Sending it to the maestro.', pt: 'Enviando para o maestro.' },
  settingsOn: { en: 'Turning on {name}.', pt: 'Ligando {name}.' },
  settingsOff: { en: 'Turning off {name}.', pt: 'Desligando {name}.' },
  locale_en: { en: 'Switching the language to English.', pt: 'Mudando o idioma para inglês.' },
  'locale_pt-BR': { en: 'Switching the language to Portuguese.', pt: 'Mudando o idioma para português.' },
  settingsSet: { en: 'Setting {name} to {value}.', pt: 'Definindo {name} como {value}.' },
  gridLayout: { en: 'Setting the grid to {value}.', pt: 'Mudando a grade para {value}.' },
  sidebarToggle: { en: 'Toggling the sidebar.', pt: 'Alternando a barra lateral.' },
  paneCreate: { en: 'Opening a new pane.', pt: 'Abrindo um novo terminal.' },
  paneClose: { en: 'Closing the pane.', pt: 'Fechando o terminal.' },
  stopNarration: { en: '', pt: '' },
  f_voice: { en: 'voice input', pt: 'a entrada de voz' },
  f_halvek: { en: 'the maestro voice', pt: 'a voz do maestro' },
  f_translate: { en: 'translation to English', pt: 'a tradução para inglês' },
  f_adapter: { en: 'the default adapter', pt: 'o adaptador padrão' },
  f_model: { en: 'the maestro model', pt: 'o modelo do maestro' },
  f_effort: { en: 'the default effort', pt: 'o esforço padrão' },
  f_engine: { en: 'the default engine', pt: 'o motor padrão' },
  f_maestro: { en: 'the maestro', pt: 'o maestro' },
  f_voiceName: { en: 'the voice', pt: 'a voz' },
};

export type PhraseKey = keyof typeof SAY;
export type Lang = 'en' | 'pt';

export const langOf = (locale: string): Lang => (locale.toLowerCase().startsWith('pt') ? 'pt' : 'en');

export const say = (lang: Lang, key: PhraseKey, vars: Record<string, string> = {}): string =>
  SAY[key][lang].replace(/\{(\w+)\}/g, (_, name: string) => vars[name] ?? '');
