/**
 * The choice that the person means by its number, so that the maestro reads what they have read: of whether to close the
 * mission, it has written other choices. A number that is part of a choice may mean that one: "2" of "2 columns".
 */
export const chosenAnswer = (text: string, choices: readonly string[]): string => {
  const number = /^\s*(\d)[.)]?\s*$/.exec(text)?.[1];
  if (number === undefined || choices.some((choice) => choice.includes(number))) return text;
  return choices[Number(number) - 1] ?? text;
};
