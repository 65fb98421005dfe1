import type { telemetrySetup as en } from '../en/telemetrySetup.ts';
import type { Translation } from '../translation.ts';

export const telemetrySetup: Translation<typeof en> = {
  title: 'Ajuda a gente a consertar o que quebra?',
  subtitle:
    'Quando o Halvek Evu dá erro na sua máquina, a gente só fica sabendo se a sua máquina contar. A escolha é sua, e nada vem marcado aqui.',
  whatWeSend:
    'Se você disser sim: o erro em si, em que ponto do nosso código ele aconteceu, a versão do app e o seu sistema operacional.',
  whatWeNever:
    'Seja qual for a resposta: seus prompts, seu código, a saída do terminal, o conteúdo e os caminhos dos arquivos e as chaves de API nunca são enviados. Tudo isso é removido antes de qualquer coisa sair da sua máquina.',
  changeLater:
    'Você pode mudar isso quando quiser nas Configurações. Dizendo não, o SDK de relatórios nem chega a ser carregado.',
  yes: 'Sim, enviar relatórios de erro',
  no: 'Não, não enviar nada',
  error: 'Não foi possível salvar sua resposta. Tente de novo.',
};
