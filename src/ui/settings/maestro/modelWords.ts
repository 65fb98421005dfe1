/** What a model is for, in Portuguese. Agents read the catalogue's own words; what a CLI says of its models stays too. */
import type { ModelOption } from '@halvek/shared/domain/modelCatalog';
import type { Locale } from '@halvek/shared/texts/locale';

const PORTUGUESE: ReadonlyMap<string, string> = new Map([
  [
    'hardest reasoning: architecture, tricky bugs, multi-file design',
    'raciocínio mais difícil: arquitetura, bugs traiçoeiros, design em vários arquivos',
  ],
  ['deep review and QA, careful verification', 'revisão profunda e QA, verificação cuidadosa'],
  ['everyday implementation, UI work, tests', 'implementação do dia a dia, telas, testes'],
  ['everyday implementation, refactors, tests', 'implementação do dia a dia, refatorações, testes'],
  ['small mechanical edits, boilerplate', 'pequenas edições mecânicas, boilerplate'],
  ['small mechanical edits, docs, boilerplate', 'pequenas edições mecânicas, documentação, boilerplate'],
  ['broad reasoning, long context', 'raciocínio amplo, contexto longo'],
  ['docs, manifests, mechanical edits', 'documentação, manifestos, edições mecânicas'],
  ['cheapest mechanical edits and lookups', 'as edições mecânicas e consultas mais baratas'],
  [
    'hard reasoning and multi-file changes at a lower price than other frontier models',
    'raciocínio difícil e mudanças em vários arquivos, mais barato que outros modelos de fronteira',
  ],
  [
    'everyday implementation, Cursor picks the model per request',
    'implementação do dia a dia; o Cursor escolhe o modelo a cada pedido',
  ],
  ['fast agentic coding, mechanical edits, docs', 'código rápido com agentes, edições mecânicas, documentação'],
  [
    'fast agentic coding when latency matters more than price',
    'código rápido com agentes, quando a latência importa mais que o preço',
  ],
  ['hardest reasoning, billed in credits', 'raciocínio mais difícil, cobrado em créditos'],
  ['everyday implementation, billed in credits', 'implementação do dia a dia, cobrada em créditos'],
]);

export const bestForIn = (locale: Locale, { bestFor }: Pick<ModelOption, 'bestFor'>): string =>
  (locale === 'pt-BR' ? PORTUGUESE.get(bestFor) : undefined) ?? bestFor;
