import type { voice as en } from '../en/voice.ts';
import type { Translation } from '../translation.ts';

export const voice: Translation<typeof en> = {
  idle: 'Toque para falar',
  recording: 'Ouvindo…',
  transcribing: 'Transcrevendo…',
  ready: 'Pronto para enviar',
  target: 'Enviar para',
  maestro: 'Maestro',
  cancel: 'Cancelar',
  send: 'Enviar',
  noTarget: 'Nenhum pane focado',
  noMaestro: 'Nenhum maestro rodando — inicie uma missão primeiro',
  error: 'Falha na transcrição',
  retry: 'Tentar de novo',
  discard: 'Descartar a gravação',
  noBackend: 'Nenhum serviço de voz está configurado. O README explica como configurar.',
  micDenied: 'Microfone indisponível ou permissão negada',
  errorRateLimited: 'Muitas requisições de voz agora — tente de novo em um instante',
  errorTooLarge: 'Gravação longa demais — tente uma mais curta',
  errorServiceUnavailable: 'Serviço de voz temporariamente indisponível — tente de novo em instantes',
  dictate: 'Ditar',
};
