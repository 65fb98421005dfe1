export const questions = {
  answerPlaceholder: 'Type your answer, or dictate it…',
  send: 'Send',
  skip: 'Skip',
  skipped: 'Skipped',
  answerFailed: "Couldn't send the answer — try again.",
} as const;
