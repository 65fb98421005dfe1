/** What stands around the screens. */
export { RemoteSettingsSection } from './phone/RemoteSettingsSection.tsx';
export { SubprojectPicker } from './subprojects/SubprojectPicker.tsx';
export { TitleBar } from './titleBar/TitleBar.tsx';
export { UpdateNotice } from './updates/UpdateNotice.tsx';
export { UpdateSettingsSection } from './updates/UpdateSettingsSection.tsx';
export { type NewPanePick, WorkspaceBar } from './workspaceBar/WorkspaceBar.tsx';
