import type { update as en } from '../en/update.ts';
import type { Translation } from '../translation.ts';

export const update: Translation<typeof en> = {
  available: {
    title: 'Nova versão {{version}} disponível',
  },
  required: {
    title: 'Atualização para a versão {{version}} é necessária',
    body: 'Esta versão não é mais suportada.',
    minimized: 'Atualização necessária: versão {{version}}',
  },
  download: 'Baixar',
  downloadFromSite: 'Baixar pelo site',
  installNow: 'Atualizar agora',
  restart: 'Reiniciar para atualizar',
  later: 'Mais tarde',
  retry: 'Tentar novamente',
  notes: 'Novidades',
  dismiss: 'Dispensar o aviso de atualização',
  minimize: 'Minimizar o aviso de atualização',
  adminPrompt: 'O sistema vai pedir a senha de administrador para instalar.',
  downloading: {
    title: 'Baixando a versão {{version}}…',
    label: 'Progresso do download da atualização',
    detail: '{{transferred}} de {{total}} · {{speed}}/s',
    minimized: 'Baixando atualização… {{percent}}%',
  },
  downloaded: {
    title: 'Versão {{version}} pronta — reinicie para atualizar',
    body: 'Se preferir, ela é instalada automaticamente na próxima vez que você fechar o Halvek Evu.',
    bodyManual: 'Instale quando quiser pelo botão Reiniciar para atualizar.',
  },
  installing: {
    title: 'Instalando… o Halvek Evu vai reiniciar',
  },
  error: {
    title: 'Não foi possível atualizar para a versão {{version}}',
    generic: 'Algo deu errado na atualização. Tente novamente ou baixe pelo site.',
    downloadFailed: 'O download falhou. Verifique sua conexão e tente novamente.',
    checksum: 'O arquivo baixado não passou na verificação de integridade e foi descartado. Tente novamente.',
    installFailed: 'A instalação não foi concluída. Tente novamente ou instale manualmente pelo site.',
    noFeed: 'Não foi possível acessar o servidor de atualizações. Baixe a nova versão no site.',
  },
  confirm: {
    title: 'Reiniciar e atualizar agora?',
    body: 'O Halvek Evu vai fechar para instalar a versão {{version}}. Isso vai interromper:',
    panes_one: '{{count}} pane de agente ativo',
    panes_other: '{{count}} panes de agentes ativos',
    missions_one: '{{count}} missão em andamento',
    missions_other: '{{count}} missões em andamento',
    cancel: 'Cancelar',
    install: 'Reiniciar e atualizar',
  },
  settings: {
    title: 'Atualizações',
    hint: 'O Halvek Evu procura novas versões automaticamente.',
    currentVersion: 'Versão atual',
    lastCheck: 'Última verificação',
    never: 'nunca',
    status: 'Status',
    check: 'Verificar atualizações',
    checking: 'Verificando…',
    upToDate: 'O Halvek Evu está atualizado',
    unknown: 'Não foi possível verificar atualizações agora',
    notConfigured:
      'Esta cópia não tem um endereço onde procurar novas versões. Inicie o app com um em EVU_UPDATE_MANIFEST_URL.',
    unsupported: {
      devBuild:
        'Atualização dentro do app não está disponível em builds de desenvolvimento — baixe o instalador no site.',
      unsignedMac: 'A atualização dentro do app exige um build assinado no macOS — baixe o instalador no site.',
      unknownPackage:
        'Não foi possível identificar como o Halvek Evu foi instalado, então ele não consegue se atualizar — baixe o instalador no site.',
      generic: 'Atualização dentro do app não está disponível nesta instalação — baixe o instalador no site.',
    },
  },
};
