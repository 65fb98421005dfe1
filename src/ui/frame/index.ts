/** What stands around the screens. */
export { Announcements } from './Announcements.tsx';
export { StartNotice } from './StartNotice.tsx';
export { openWorkspaceApp } from './appUrl/openWorkspaceApp.ts';
export { RemoteSettingsSection } from './phone/RemoteSettingsSection.tsx';
export { SubprojectPicker } from './subprojects/SubprojectPicker.tsx';
export { TitleBar } from './titleBar/TitleBar.tsx';
export { UnsavedNotice } from './UnsavedNotice.tsx';
export { UnsavedPagesDialog } from './UnsavedPagesDialog.tsx';
export { UpdateNotice } from './updates/UpdateNotice.tsx';
export { UpdateSettingsSection } from './updates/UpdateSettingsSection.tsx';
export type { NewPanePick } from './workspaceBar/newPaneGroups.ts';
export { pluginViewIcon } from './workspaceBar/pluginViewIcon.ts';
export { usePluginViews } from './workspaceBar/pluginViews.ts';
export { WorkspaceBar } from './workspaceBar/WorkspaceBar.tsx';
