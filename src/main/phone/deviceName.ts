import { cutText } from '@halvek/shared/values';

const DEVICE_NAME_DISPLAY_MAX = 40;

/** A phone names itself. Controls, and the marks that turn text around, could make a warning read as something else. */
export const sanitizeDeviceName = (raw: string): string => {
  const name = raw.replace(/[\p{Cc}\u202a-\u202e\u2066-\u2069\s]+/gu, ' ').trim() || 'Unknown device';
  return name.length <= DEVICE_NAME_DISPLAY_MAX ? name : `${cutText(name, DEVICE_NAME_DISPLAY_MAX - 1).trimEnd()}…`;
};
