/** Whether the user's words, and nothing but them, say that the mission may be closed. */

const affirmation = 'sim|yes|yep|yeah|confirmo|confirmado';
const polite = 'pode|podem|please|por favor|you can|go ahead and';
const verb = 'encerrar|encerra|encerre|fechar|fecha|feche|finalizar|finaliza|finalize|concluir|close|finish';
const object = '(?:(?:a|the|essa|esta|this) )?(?:missao|mission|it|isso|tudo)';
const thanks = 'obrigado|obrigada|valeu|thanks|thank you|thx';
const separator = String.raw`[\s,.\-!]*`;

const close = String.raw`(?:(?:${polite})[\s,.\-]+)*(?:${verb})(?:\s+${object})*`;
const CONFIRMATION = new RegExp(
  `^(?:(?:${affirmation})(?:${separator}${close})?|${close})(?:${separator}(?:${thanks}))?$`,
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
