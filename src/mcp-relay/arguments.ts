import type { RelayIdentity } from '@halvek/shared/relayProtocol';

/** What the app has written on the relay's command line. A flag's value is the argument after it, whatever that is. */
export const parseArguments = (
  args: readonly string[],
): { socket: string | undefined; token: string | undefined; identity: RelayIdentity } => {
  const value = (flag: string): string | undefined => (args.includes(flag) ? args[args.indexOf(flag) + 1] : undefined);
  return {
    socket: value('--socket'),
    token: value('--token'),
    identity: {
      missionId: value('--mission'),
      paneId: value('--pane'),
      halvek: args.includes('--halvek') || undefined,
      botId: value('--bot'),
      server: value('--server'),
    },
  };
};
