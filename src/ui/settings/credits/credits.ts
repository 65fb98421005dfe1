/** Credits and dates, as the card of our own agent writes them. */

/** Whole credits with commas between the thousands, in every language. */
export const formatCreditsFull = (credits: number): string => Math.round(credits).toLocaleString('en-US');

/** The day alone; what is no date stays as it came. */
export const formatResetDate = (resetsAt: string): string => {
  const date = new Date(resetsAt);
  return Number.isNaN(date.getTime()) ? resetsAt : date.toLocaleDateString();
};
