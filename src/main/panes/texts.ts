/** What the app itself writes into a pane. */
import { sentences } from '../common/sentences.ts';

export const say = sentences({
  maestroGone: {
    en: 'the maestro is no longer running — message not sent.',
    pt: 'o maestro não está mais rodando — mensagem não enviada.',
  },
  user: { en: 'user', pt: 'usuário' },
  interrupted: { en: 'interrupted', pt: 'interrompido' },
  notOnPath: { en: 'the program was not found on the PATH', pt: 'o programa não foi encontrado no PATH' },
  notInstalled: {
    en: 'the program was not found on the PATH. Settings → Providers & accounts shows how to install it',
    pt: 'o programa não foi encontrado no PATH. Configurações → Provedores e contas mostra como instalá-lo',
  },
  notStopped: {
    en: 'the agent went on working after it was told to stop, so its program was ended',
    pt: 'o agente continuou trabalhando depois de receber a ordem de parar, então o programa foi encerrado',
  },
  draftInTheWay: {
    en: 'Not sent: what you have begun to type in the terminal could not be set aside. Finish or clear it, then send again.',
    pt: 'Não enviado: não foi possível pôr de lado o que você começou a digitar no terminal. Termine ou apague esse texto e envie de novo.',
  },
  stillWorks: {
    en: 'Not sent: the agent is at work and did not stop for it. Send it again in a moment.',
    pt: 'Não enviado: o agente está trabalhando e não parou para isso. Envie de novo daqui a pouco.',
  },
  notLaunched: { en: 'could not start "{{program}}": {{reason}}', pt: 'não consegui subir "{{program}}": {{reason}}' },
});
