import { sentences } from '../common/sentences.ts';

export const say = sentences({
  portTaken: {
    en: 'The web companion cannot connect: another program uses port {{port}}. End that program, or set EVU_BRIDGE_PORT to a free port, and start Halvek Evu again.',
    pt: 'O companion web não pode se conectar: outro programa usa a porta {{port}}. Encerre esse programa, ou defina em EVU_BRIDGE_PORT uma porta livre, e inicie o Halvek Evu de novo.',
  },
  notStarted: {
    en: 'The web companion cannot connect: {{reason}}',
    pt: 'O companion web não pode se conectar: {{reason}}',
  },
});
