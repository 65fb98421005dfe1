import type { desktop as en } from '../../en/bots/desktop.ts';
import type { Translation } from '../../translation.ts';

export const desktop: Translation<typeof en> = {
  controlling: '{{name}} está controlando o computador',
  aBot: 'Um bot',
  stop: 'Parar',
  stopping: 'Parando…',
  stopHint: 'Para esta execução e devolve o mouse e o teclado para você',
  trail_one: '{{count}} ação',
  trail_other: '{{count}} ações',
  via: {
    ovix: 'pelo Ovix',
    model: 'pelo bot',
  },
  action: {
    screenshot: 'Captura de tela',
    windows: 'Listou janelas',
    elements: 'Leu controles',
    activate: 'Trocou de janela',
    click: 'Clique',
    move: 'Moveu o ponteiro',
    type: 'Digitou',
    key: 'Tecla',
    scroll: 'Rolagem',
    step: 'Passo do Ovix',
  },
  underWay: {
    screenshot: 'Capturando a tela',
    windows: 'Listando janelas',
    elements: 'Lendo controles',
    activate: 'Trocando de janela',
    click: 'Clicando',
    move: 'Movendo o ponteiro',
    type: 'Digitando',
    key: 'Pressionando uma tecla',
    scroll: 'Rolando',
    step: 'Dando um passo do Ovix',
  },
  notCompleted: 'não concluído',
  waits: 'Esperando você parar de digitar',
};
