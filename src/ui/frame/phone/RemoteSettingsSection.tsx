/** The section of the settings about paired phones. */
export function RemoteSettingsSection() {
  return null;
}
