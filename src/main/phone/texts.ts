import { sentences } from '../common/sentences.ts';

export const say = sentences({
  paired: { en: 'Phone {{name}} paired', pt: 'Celular {{name}} pareado' },
  devicePairedBody: {
    en: 'New device paired: {{name}}\nIf this was not you, revoke it in Settings → Halvek Remote.',
    pt: 'Novo dispositivo pareado: {{name}}\nSe não foi você, revogue-o em Configurações → Halvek Remote.',
  },
  rejected: {
    en: 'Security warning: phone "{{name}}" could not prove it scanned this desktop\'s QR code and was revoked.',
    pt: 'Alerta de segurança: o celular "{{name}}" não comprovou ter escaneado o QR code deste computador e foi revogado.',
  },
  identityChanged: {
    en: "This desktop's remote identity changed: every paired phone was revoked. Pair them again.",
    pt: 'A identidade remota deste computador mudou: todos os celulares pareados foram revogados. Pareie-os novamente.',
  },
  replayReset: {
    en: 'Commands from your phone resume in a few minutes (replay protection was reset).',
    pt: 'Os comandos do celular voltam a funcionar em alguns minutos (proteção contra repetição reiniciada).',
  },
  removalUnsaved: {
    en: '“{{name}}” is disconnected, but that could not be saved: after a restart it would have access again. Free some disk space and keep the app open for a minute.',
    pt: '“{{name}}” foi desconectado, mas isso não pôde ser salvo: depois de reiniciar, ele teria acesso de novo. Libere espaço em disco e deixe o app aberto por um minuto.',
  },
});
