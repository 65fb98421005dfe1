import type { HalvekCommand } from '@halvek/shared/ipc/halvek';

/** Where somebody is when they ask for something. */
export interface Place {
  workspaceId?: string | null | undefined;
  missionId?: string | null | undefined;
}

/** Has each command name the project or mission that is meant: the person may be elsewhere when it is carried out. */
export const inPlace = (
  commands: readonly HalvekCommand[],
  from: Place,
  missions: readonly { id: string; workspaceId: string }[],
): HalvekCommand[] => {
  let place = from;
  return commands.map((command) => {
    switch (command.type) {
      case 'missionCreate':
      case 'paneCreate': {
        const workspaceId = command.workspaceId ?? place.workspaceId;
        if (command.type === 'missionCreate') place = { workspaceId }; // the new one is in view then
        return workspaceId ? { ...command, workspaceId } : command;
      }
      case 'missionTell':
        return { ...command, missionId: command.missionId ?? place.missionId ?? null };
      case 'missionSwitch':
        place = {
          workspaceId: missions.find(({ id }) => id === command.missionId)?.workspaceId,
          missionId: command.missionId,
        };
        return command;
      case 'workspaceActivate':
        place = { workspaceId: command.workspaceId };
        return command;
      case 'workspaceClose':
        if (command.workspaceId === place.workspaceId) place = {};
        return command;
      case 'workspaceOpen':
        place = {};
        return command;
      default:
        return command;
    }
  });
};

/** Whether any of these would go to whatever project or mission the window shows by then, as one before may change that. */
export const isAdrift = (commands: readonly HalvekCommand[]): boolean =>
  commands.some(
    (command, at) =>
      at > 0 &&
      ((command.type === 'missionCreate' && !command.workspaceId) ||
        (command.type === 'missionTell' &&
          !command.missionId &&
          !commands.slice(0, at).some(({ type }) => type === 'missionCreate'))),
  );
