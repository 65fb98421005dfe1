import { sentences } from '../common/sentences.ts';

export const say = sentences({
  noProgram: {
    en: '"{{command}}" was not found. The plugin needs this program: install it, then press Restart.',
    pt: '"{{command}}" não foi encontrado. O plugin precisa desse programa: instale-o e depois clique em Reiniciar.',
  },
  gaveUp: {
    en: 'exited unexpectedly ({{how}})',
    pt: 'encerrou inesperadamente ({{how}})',
  },
  noFolder: {
    en: "The plugin's folder is gone. Import the plugin again.",
    pt: 'A pasta do plugin não existe mais. Importe o plugin de novo.',
  },
});
