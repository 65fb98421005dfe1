/** Asks once whether errors may be reported. */
export function TelemetryConsentGate() {
  return null;
}
