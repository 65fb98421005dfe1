const LIMITED = /rate[ _-]?limit|\b429\b|too many requests|overloaded/i;
const RETRY_AFTER = /retry[- ]?after\D{0,12}(\d{1,5})|(?<![\d.])(\d{1,5}(?:\.\d+)?)\s*s(?:econds?)?\b/i;

/** Whether a CLI's complaint says that the provider wants fewer requests, and for how long. */
export const rateLimitFrom = (text: string): { limited: boolean; retryAfterSec: number | null } => {
  if (!LIMITED.test(text)) return { limited: false, retryAfterSec: null };
  const found = RETRY_AFTER.exec(text);
  return { limited: true, retryAfterSec: found && Math.ceil(Number(found[1] ?? found[2])) };
};
