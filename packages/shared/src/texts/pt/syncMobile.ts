import type { syncMobile as en } from '../en/syncMobile.ts';
import type { Translation } from '../translation.ts';

export const syncMobile: Translation<typeof en> = {
  title: 'Sincronizar o celular',
  close: 'Fechar',
  qrAlt: 'QR code para parear seu celular',
  codeRotatesIn: 'Novo código em {{count}}s',
  fingerprint: 'Confira no celular: {{fingerprint}}',
  fingerprintHint: 'O celular precisa mostrar o mesmo código. Se for diferente, feche esta janela.',
  steps: {
    install: 'Instale o app Halvek Evu Mobile',
    scan: 'Escaneie o QR code com o app',
    code: 'Digite lá o código de 6 dígitos',
  },
  success: {
    title: 'Pareado com {{device}}',
    body: 'Esse celular já pode acessar seu Halvek Evu.',
    fallbackName: 'seu celular',
  },
  states: {
    unavailableTitle: 'Halvek Remote indisponível',
    unavailableBody: 'Esta versão foi empacotada sem a ponte de sincronização com o celular.',
    connectingTitle: 'Conectando…',
    connectingBody: 'Contatando o serviço do Halvek Remote.',
    unreachableTitle: 'Não foi possível contatar o servidor',
    unreachableBody: 'O serviço de pareamento não respondeu. Verifique sua conexão e tente de novo.',
    retry: 'Tentar de novo',
    refusedTitle: 'Pareamento pausado',
    takenOverTitle: 'Outro computador assumiu a conexão',
    expiredTitle: 'Este QR code expirou',
    expiredBody: 'Por segurança, os códigos de pareamento duram 5 minutos.',
    newCode: 'Gerar um novo QR code',
  },
  errors: {
    rateLimited: 'Muitas tentativas de pareamento. Aguarde alguns minutos e tente de novo.',
    notAllowed: 'O pareamento só pode ser iniciado pela janela do Halvek Evu.',
    unavailable: 'O Halvek Remote não está habilitado nesta versão.',
    notConfigured:
      'Nenhum relay está configurado para celulares. O README explica como informar o endereço e a chave de acesso.',
    vaultLocked: 'Os celulares salvos não podem ser lidos agora. Desbloqueie seu chaveiro e abra o Halvek Evu de novo.',
    takenOver:
      'Seus celulares estão conectados a um computador com uma cópia dos dados deste. Tente de novo para conectá-los aqui.',
    unreachable: 'Não conseguimos contatar o serviço do Halvek Remote. Verifique sua conexão e tente de novo.',
    unknown: 'Algo deu errado. Tente de novo e, se persistir, fale com o suporte.',
  },
  settings: {
    title: 'Halvek Remote',
    hint: 'Pareie um celular para ver e comandar este Halvek Evu à distância.',
    status: 'Status',
    allowPaneControl: 'Permitir operar panes pelo celular',
    syncButton: 'Sincronizar um celular',
    devices: 'Dispositivos pareados',
    noDevices: 'Nenhum celular pareado ainda.',
  },
  connection: {
    online: 'Online',
    connecting: 'Conectando…',
    offline: 'Offline',
    error: 'Erro',
  },
  device: {
    online: 'Online',
    offline: 'Offline',
    pairedAt: 'pareado em {{date}}',
    lastSeen: 'Visto por último: {{date}}',
    neverSeen: 'nunca',
    revoke: 'Revogar',
    revokeConfirmTitle: 'Revogar {{device}}? O acesso é perdido na hora.',
    revokeConfirmYes: 'Revogar',
    cancel: 'Cancelar',
  },
};
