/** The section of the settings about new versions. */
export function UpdateSettingsSection() {
  return null;
}
