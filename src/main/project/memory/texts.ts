import { sentences } from '../../common/sentences.ts';

export const say = sentences({
  notOfProject: {
    en: '{{file}} is not a file of the project. Remove it, then try again.',
    pt: '{{file}} não é um arquivo do projeto. Remova-o e tente de novo.',
  },
  tooLarge: {
    en: "{{file}} is too large for a project's memory: it can have {{kilobytes}} KB and {{lines}} lines. Shorten it, then try again.",
    pt: '{{file}} é grande demais para a memória de um projeto: ela pode ter {{kilobytes}} KB e {{lines}} linhas. Encurte-o e tente de novo.',
  },
});
