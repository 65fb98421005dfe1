import { fuzzyFindByName, matchBareName, matchNounName } from './names.ts';
import { type Clause, hit, refusal, type Rule } from './rule.ts';
import { any, maybe, whole } from './text.ts';
import { ART, OPEN_PT, SELECT_PT, SWITCH_TO } from './vocabulary.ts';

const WS_NOUN = any('project|workspace|projeto|repositorio|repo|pasta|folder');
const WS_CLOSE_VERB = any('close|remove|fecha|fechar|feche|remover|remova|tira|tirar');
export const WS_VERB = any(
  SWITCH_TO,
  'change to|open|activate|select|use|ativa|ativar|ative|usa|usar',
  OPEN_PT,
  SELECT_PT,
);

const on = (
  clause: Clause,
  type: 'workspaceClose' | 'workspaceActivate',
  project?: { id: string; name: string } | null,
) => (project ? hit(clause, { type, workspaceId: project.id }, type, { name: project.name }) : null);

const onNamed = (clause: Clause, type: 'workspaceClose' | 'workspaceActivate', name: string) =>
  on(clause, type, fuzzyFindByName(name, clause.ctx.workspaces)) ?? refusal(clause, 'workspaceMissing', { name });

const opensProject = whole(
  `${any('open|add|import|load|adiciona|adicionar|adicione|importa|importar|carrega|carregar|cria|criar|create|new|novo|nova', OPEN_PT)} ` +
    `${ART}${maybe('new|novo|nova|another|outro|outra')}${WS_NOUN} ?${any('from disk|do disco|folder|pasta')}?`,
);
export const ruleWorkspaceOpen: Rule = (clause) =>
  opensProject(clause) && hit(clause, { type: 'workspaceOpen' }, 'workspaceOpen');

const closesNamed = matchNounName(WS_CLOSE_VERB, WS_NOUN);
const closesActive = whole(`${WS_CLOSE_VERB} ${ART}${WS_NOUN}`);
export const ruleWorkspaceClose: Rule = (clause) => {
  const named = closesNamed(clause);
  if (named) return onNamed(clause, 'workspaceClose', named.name);
  if (!closesActive(clause)) return null;
  const active = clause.ctx.workspaces.find(({ id }) => id === clause.ctx.activeWorkspaceId);
  return on(clause, 'workspaceClose', active) ?? refusal(clause, 'noActiveWorkspace');
};

const activatesNamed = matchNounName(WS_VERB, WS_NOUN);
const activatesBare = matchBareName(WS_VERB);
export const ruleWorkspaceActivate: Rule = (clause) => {
  const named = activatesNamed(clause);
  if (named) return onNamed(clause, 'workspaceActivate', named.name);
  const bare = activatesBare(clause);
  return bare && on(clause, 'workspaceActivate', fuzzyFindByName(bare.name, clause.ctx.workspaces));
};
