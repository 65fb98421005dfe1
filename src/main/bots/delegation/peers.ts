/** Finds the peers that fit a request, by the words of their cards. */
import type { Bot } from '@halvek/shared/domain/bot/bot';
import type { BotEdgeMode } from '@halvek/shared/domain/bot/grant';
import { stemsOf } from '../../common/stems.ts';
import { mayAsk } from './guards.ts';

const tokenSet = (text: string) => new Set(stemsOf(text).keys());

/** Words that stand in any request, whoever it is for. */
const EVERYDAY = new Set(
  stemsOf(
    `a about all an and any anyone are as ask at be bot by can could do does find for from get give has have help how i in
    is it look make me my need next not of on one or our please show some someone tell that the them there this to today
    tomorrow us want was we what when where whether which who why will with would you your
    a ajuda alguem algum alguma ao aos as até com como da das de do dos e ela ele em essa esse esta este eu fazer foi ha
    hoje isso isto ja la mais me meu meus minha minhas muito na nao nas no nos o onde os ou para pela pelo por porque pode
    posso precisa preciso procura procurar quais qual quando que quem quer quero se sem ser seu sobre sua tem tenho uma
    umas um uns encontra encontrar`,
  ).keys(),
);
const NEGATIONS = tokenSet('not no never cannot cant doesn dont wont refuses unable nao nunca');

/** Those that a bot may ask, and those that it could if the person had not declined it. */
export const peersOf = (caller: Bot, roster: readonly Bot[], edgeTo: (peerId: string) => BotEdgeMode) => {
  const reachable = roster.filter(
    ({ id, delegation }) => id !== caller.id && delegation.delegable && mayAsk(caller, id),
  );
  const { peers = [], declined = [] } = Object.groupBy(reachable, ({ id }) =>
    edgeTo(id) === 'deny' ? 'declined' : 'peers',
  );
  return { peers, declined };
};

const tokenize = (...texts: string[]): Set<string> => tokenSet(texts.join(' ')).difference(EVERYDAY);

/** "foto" is in "fotografias". One letter or two more are another word: "plan" and "plant". */
const isPartOf = (a: string, b: string): boolean => {
  const [part, whole] = a.length < b.length ? [a, b] : [b, a];
  return part.length >= 4 && whole.length >= part.length + 3 && whole.startsWith(part);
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
    const whole = fields.find(({ tokens }) => tokens.has(token));
    const part = whole ?? fields.find(({ tokens }) => [...tokens].some((other) => isPartOf(token, other)));
    score += part ? part.weight / (whole ? 1 : 2) : 0;
  }
  return score;
};

const byName = (a: Bot, b: Bot) => a.name.localeCompare(b.name) || a.id.localeCompare(b.id);

/** The best first. A query without a word of weight lists them all. */
export const rankPeers = (peers: readonly Bot[], query: string): Bot[] => {
  const wanted = tokenize(query);
  return peers
    .map((peer) => ({ peer, score: scoreOf(peer, wanted) }))
    .filter(({ score }) => score > 0 || wanted.size === 0)
    .sort((a, b) => b.score - a.score || byName(a.peer, b.peer))
    .map(({ peer }) => peer);
};

/** Who says that it does not do this comes last. */
export const byLikelihood = (peers: readonly Bot[], query: string): Bot[] => {
  const { yes = [], no = [] } = Object.groupBy(peers.toSorted(byName), (peer) =>
    disclaims(peer, query) ? 'no' : 'yes',
  );
  return [...yes, ...no];
};

const disclaims = (peer: Bot, query: string): boolean =>
  !disclaimedBy(peer).difference(NEGATIONS).isDisjointFrom(tokenize(query));

/** Puts the choice of the decision service first, unless that peer says that it does not do this. */
export const rerankWithOvix = (ranked: readonly Bot[], chosen: Bot | undefined, query: string): readonly Bot[] => {
  if (!chosen || disclaims(chosen, query)) return ranked;
  return [chosen, ...ranked.filter((peer) => peer !== chosen)];
};
