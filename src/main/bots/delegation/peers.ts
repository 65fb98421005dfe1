/** Finds the peers that fit a request, by the words of their cards. */
import type { Bot } from '@halvek/shared/domain/bot/bot';
import type { BotEdgeMode } from '@halvek/shared/domain/bot/grant';
import { mayAsk } from './guards.ts';

const STOP_WORDS = new Set(
  `a an and are as at be by can do does for from have how i in is it me my need of on or someone that the to want was
  what which who with you your`.split(/\s+/),
);
const NEGATIONS = new Set('not no never cannot cant doesn dont wont refuses unable'.split(' '));

export const visiblePeers = (caller: Bot, roster: readonly Bot[], edgeTo: (peerId: string) => BotEdgeMode): Bot[] =>
  roster.filter(
    ({ id, delegation }) => id !== caller.id && delegation.delegable && mayAsk(caller, id) && edgeTo(id) !== 'deny',
  );

const tokenize = (...texts: string[]): Set<string> => {
  const plain = texts
    .join(' ')
    .toLowerCase()
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '');
  return new Set(plain.split(/[^a-z\d+]+/).filter((token) => token.length > 1 && !STOP_WORDS.has(token)));
};

/** A word counts once, with the weight of the first field that holds it. */
const fieldsOf = ({ name, label, description, capability }: Bot) => [
  { weight: 3, tokens: tokenize(name, label) },
  { weight: 2, tokens: tokenize(capability.summary) },
  { weight: 1, tokens: tokenize(description) },
  { weight: 3, tokens: tokenize(...capability.keywords) },
  ...capability.skills.flatMap((skill) => [
    { weight: 3, tokens: tokenize(skill.name) },
    { weight: 2, tokens: tokenize(skill.description) },
    { weight: 1, tokens: tokenize(...skill.examples) },
  ]),
];

const disclaimedBy = (peer: Bot) => tokenize(...peer.capability.notFor);

const scoreOf = (peer: Bot, wanted: Set<string>): number => {
  const fields = fieldsOf(peer);
  let score = 0;
  for (const token of wanted.difference(disclaimedBy(peer))) {
    score += fields.find(({ tokens }) => tokens.has(token))?.weight ?? 0;
  }
  return score;
};

/** The best first. A query without a word of weight lists them all. */
export const rankPeers = (peers: readonly Bot[], query: string): Bot[] => {
  const wanted = tokenize(query);
  return peers
    .map((peer) => ({ peer, score: scoreOf(peer, wanted) }))
    .filter(({ score }) => score > 0 || wanted.size === 0)
    .sort((a, b) => b.score - a.score || a.peer.name.localeCompare(b.peer.name) || a.peer.id.localeCompare(b.peer.id))
    .map(({ peer }) => peer);
};

/** Puts the choice of the decision service first, unless that peer says that it does not do this. */
export const rerankWithOvix = (ranked: readonly Bot[], chosen: Bot | undefined, query: string): readonly Bot[] => {
  if (!chosen || !disclaimedBy(chosen).difference(NEGATIONS).isDisjointFrom(tokenize(query))) return ranked;
  return [chosen, ...ranked.filter((peer) => peer !== chosen)];
};
