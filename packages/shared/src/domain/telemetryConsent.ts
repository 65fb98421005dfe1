import { z } from 'zod';

/** Whether crash reports may leave this computer; "unset" until the person was asked. */
export const TelemetryConsent = z.enum(['unset', 'granted', 'denied']);
export type TelemetryConsent = z.infer<typeof TelemetryConsent>;

export const telemetryConsentGranted = (consent: TelemetryConsent): boolean => consent === 'granted';
