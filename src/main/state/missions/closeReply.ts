/** Whether the user's words say that the mission may be closed, and hold no wish, doubt or question beside that. */

/** Only these say yes by themselves. "Ok" or "go ahead" may also mean that the work is to go on. */
const affirmations = 'sim|yes|yep|yeah|sure|confirmo|confirmado';
const courtesies =
  'please|por favor|ok|okay|pode|podem|you can|go ahead and|obrigado|obrigada|valeu|thanks|thank you|thx';
const verbs = 'encerrar|encerra|encerre|fechar|fecha|feche|finalizar|finaliza|finalize|concluir|close|finish';
const object = '(?:(?:a|the|essa|esta|this) )?(?:missao|mission|it|isso|tudo)';

const consent = String.raw`(?:${affirmations}|(?:${verbs})(?:\s+${object})*)`;
const separator = String.raw`[\s,.\-!]+`;
const CONFIRMATION = new RegExp(
  `^(?:(?:${courtesies})${separator})*${consent}(?:${separator}(?:${consent}|${courtesies}))*$`,
);

const normalise = (text: string) =>
  text
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/\p{Extended_Pictographic}|\p{Emoji_Modifier}|\ufe0f|\u200d/gu, '')
    .replace(/\s+/g, ' ')
    .replace(/(?<![\s.!])[\s.!]+$/, '')
    .trim();

export const isCloseConfirmation = (text: string): boolean => {
  const reply = normalise(text);
  return !reply.includes('?') && CONFIRMATION.test(reply);
};
